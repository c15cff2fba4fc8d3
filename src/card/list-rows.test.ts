/*
 * Checks which rows a card state yields, by flattening each row to title, second line and button
 * label and comparing the whole list. Each table case overrides a few fields of a fresh initial
 * state. The claim on card B, the captions setting and the phone's recording flag live outside
 * that state and are set directly.
 */
import { expect, test } from 'vitest';
import { App } from '../core';
import { cardRows } from './list-rows';
import { settings } from './settings';
import { initialState, type CardState } from './state';

settings.claimCard('B', ['a']);

const paired = { address: 'A' };
const files = [{ name: 'a', size: 1, durationMs: 65_000, synced: false }, { name: 'b', size: 1, durationMs: 5000, synced: true }];
const two = [files[0]!, { ...files[0]!, name: 'c' }];
const waiting = '待同步录音 · 1:05||同步';
const fetching = { entries: files, syncing: true, syncingName: 'a', syncTotal: 8 };
/**
 * The row keeps the last 42 characters. 开头, 40 times 话, one space for the newline and blank, and 完
 * make 44, so 开头 is cut off.
 */
const withText = { realtimeName: 'r', realtimeReceived: 8000, liveFinal: `开头${'话'.repeat(40)}\n `, livePartial: '完' };

// The lengths follow from 4000 bytes a second: 8000 give 0:02, and 240,000 give 1:00. For the
// progress, 3 of 8 is 37.5, shown as 38%.
test.each<[string, Partial<CardState>, string[]]>([
  ['it records', { realtimeName: 'r', realtimeReceived: 8000 }, ['录制中 · 0:02|实时转写中|']],
  ['it records, with live text', withText, [`录制中 · 0:02|…${'话'.repeat(40)} 完|`]],
  ['its live text is suppressed', { realtimeName: 'r', realtimeReceived: 0, liveSuppressed: true }, ['录制中 · 0:00|这段录完后自动同步|']],
  ['its stream was interrupted', { interruptedName: 'r', interruptedBytes: 240_000 }, ['待同步录音 · 1:00|连接后自动续传|']],
  ['the file of the interrupted stream is listed', { interruptedName: 'a', interruptedBytes: 240_000, entries: files }, [waiting]],
  ['a file waits', { entries: files }, [waiting]],
  ['a file waits on a forgotten card', { entries: files, paired: null }, []],
  ['the file belongs to another user', { entries: files, paired: { address: 'B' } }, ['待同步录音 · 1:05|还没归到你的账号 · 不自动同步|同步']],
  ['another file is being fetched', { entries: files, syncing: true, syncingName: 'c' }, ['待同步录音 · 1:05||']],
  ['the file is being fetched', { ...fetching, syncReceived: 3 }, ['同步中 · 38%|1:05|']],
  ['an earlier page has started the transfer', { ...fetching, syncing: false, entries: two }, ['同步中 · 0%|1:05|', '待同步录音 · 1:05||']],
])('the rows of the card when %s', (_, state, rows) => {
  const shown = cardRows({ ...initialState(), paired, ...state });
  // A missing label joins as an empty string, so a final bar with nothing after it means a row
  // without a button.
  expect(shown.map(({ title, sub, primary }) => [title, sub, primary?.label].join('|'))).toEqual(rows);
});

test('while the phone records or the captions are off, the card’s row says why there is no live text', () => {
  App.recording = true;
  expect(cardRows({ ...initialState(), realtimeName: 'r', liveSuppressed: true })).toMatchObject([{ sub: '手机正在录音 · 这段录完后自动同步' }]);
  App.recording = false;
  settings.setCaptions(false);
  expect(cardRows({ ...initialState(), realtimeName: 'r' })).toMatchObject([{ sub: '实时转写已关闭' }]);
  settings.setCaptions(true);
});
