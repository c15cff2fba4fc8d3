import { expect, test } from 'vitest';
import { App } from '../core';
import { cardRows } from './list-rows';
import { initialState, type CardState } from './state';

const paired = { address: 'A' };
const files = [{ name: 'a', size: 1, durationMs: 65_000, synced: false }, { name: 'b', size: 1, durationMs: 5000, synced: true }];

test.each<[string, Partial<CardState>, string[]]>([
  ['it records', { realtimeName: 'r', realtimeReceived: 8000 }, ['录制中 · 0:02|实时转写中|']],
  ['it records and is understood', { realtimeName: 'r', realtimeReceived: 8000, liveFinal: `开头${'话'.repeat(40)}\n `, livePartial: '完' }, [`录制中 · 0:02|…${'话'.repeat(40)} 完|`]],
  ['the phone has recorded meanwhile', { realtimeName: 'r', realtimeReceived: 0, liveSuppressed: true }, ['录制中 · 0:00|这段录完后自动同步|']],
  ['its stream was cut', { interruptedName: 'r', interruptedBytes: 240_000 }, ['待同步录音 · 1:00|连接后自动续传|']],
  ['its stream was cut, and the card’s list has it by now', { interruptedName: 'a', interruptedBytes: 240_000, entries: files }, ['待同步录音 · 1:05||同步']],
  ['a file waits', { entries: files }, ['待同步录音 · 1:05||同步']],
  ['a file waits on a card that was given up', { entries: files, paired: null }, []],
  ['somebody else has made it', { entries: files, others: ['a'] }, ['待同步录音 · 1:05|还没归到你的账号 · 不自动同步|同步']],
  ['a file waits for another one', { entries: files, syncing: true, syncingName: 'c' }, ['待同步录音 · 1:05||']],
  ['a file is on its way', { entries: files, syncing: true, syncingName: 'a', syncReceived: 3, syncTotal: 8 }, ['同步中 · 38%|1:05|']],
  ['the page before has asked for it', { entries: [files[0]!, { ...files[0]!, name: 'c' }], syncingName: 'a', syncTotal: 8 }, ['同步中 · 0%|1:05|', '待同步录音 · 1:05||']],
])('%s', (_, state, rows) => {
  expect(cardRows({ ...initialState(), paired, ...state }).map(({ title, sub, primary }) => [title, sub, primary?.label].join('|'))).toEqual(rows);
});

test('the phone records too', () => {
  App.recording = true;
  expect(cardRows({ ...initialState(), realtimeName: 'r', liveSuppressed: true })).toMatchObject([{ sub: '手机正在录音 · 这段录完后自动同步' }]);
  App.recording = false;
});
