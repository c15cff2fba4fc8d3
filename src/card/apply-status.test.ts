import { describe, expect, test } from 'vitest';
import type { PenEntry, PenStatus } from '../shell';
import { applyStatus, type Effect } from './apply-status';
import { initialState, type CardState } from './state';
import { newBrake } from './sync-brake';

const paired = { address: 'A', name: 'Halvane-07' };
const file = (name: string, synced = false): PenEntry => ({ name, size: 1, durationMs: 1, synced });
const NOW = 1_000_000;

function apply(before: Partial<CardState>, reply: PenStatus, now = NOW) {
  return applyStatus({ ...initialState(), notesReadAt: now, ...before }, { paired, ...reply }, now);
}

/** What only keeps the shell informed goes out with every status of a working link. */
const of = (effects: Effect[]) => effects.filter((effect) => effect !== 'hand-over').join(' ');

describe('the link', () => {
  test.each<[string, Partial<CardState>, PenStatus, string]>([
    ['comes up', { paired, state: 'connecting' }, { state: 'ready' }, 'connected'],
    ['comes up while it was called back', { paired, state: 'connecting', reconnecting: true }, { state: 'ready' }, 'connected stop-reconnect'],
    ['is lost', { paired, state: 'ready' }, { state: 'disconnected' }, 'disconnected start-reconnect'],
    ['is being made anew by the shell', { paired, state: 'ready' }, { state: 'connecting' }, ''],
    ['is asked for once after the start', { paired }, { state: 'idle' }, 'start-reconnect'],
    ['is not asked for twice', { paired, bootReconnectTried: true }, { state: 'idle' }, ''],
    ['is not asked for beside a search', { paired, scanPhase: 'searching' }, { state: 'scanning' }, ''],
    ['ends with its pairing', { reconnecting: true, bootReconnectTried: true }, { paired: null }, 'stop-reconnect'],
    ['learns of its card', {}, { state: 'ready' }, 'connected paired'],
    ['says nothing new', { paired, state: 'ready' }, { state: '' }, ''],
  ])('%s', (_, before, reply, effects) => expect(of(apply(before, reply).effects)).toBe(effects));
});

test('a search ends when the shell has ended it, not before the shell has begun it', () => {
  const reply = { state: 'disconnected', error: '系统蓝牙未开启', paired: null } as const;
  const search = { scanPhase: 'searching', connecting: 'A' } as const;
  expect(apply({ ...search, scanStarting: true }, reply).state).toMatchObject({ scanPhase: 'searching', error: '', btOff: false });
  // The card that the user has chosen meanwhile is still being connected.
  expect(apply(search, reply).state).toMatchObject({ scanPhase: 'paused', error: '系统蓝牙未开启', btOff: true, connecting: 'A' });
  expect(apply({ ignoreStaleError: true }, reply).state).toMatchObject({ error: '', btOff: false });
});

test('each stream has words of its own', () => {
  const first = { paired, state: 'ready', realtimeName: 'one', liveFinal: '旧', liveSuppressed: true } as const;
  const ended = apply(first, { state: 'ready' });
  expect([of(ended.effects), ended.state.liveFinal]).toEqual(['end-live read-notes', '旧']);
  // Two short recordings may follow each other between two questions.
  const next = apply(first, { state: 'ready', realtimeName: 'two' });
  expect([of(next.effects), next.state.liveFinal, next.state.liveSuppressed]).toEqual(['end-live read-notes', '', false]);
});

test('a recording that the card made alone is fetched once it has ended', () => {
  const ended = (before: Partial<CardState>) => of(apply({ paired, state: 'ready', skippedRecording: 1, ...before }, { state: 'ready', skippedRecording: 0 }).effects);
  expect(ended({})).toBe('read-files');
  // The shell already has what was streamed.
  expect(ended({ realtimeName: 'one' })).toBe('end-live read-notes');
});

test('the card tells only what it can', () => {
  const { state } = apply({}, { supportsBattery: true, battery: undefined, storageTotal: 5, firmware: '1', serialNumber: '7', supportsSerialNumber: true });
  expect(state).toMatchObject({ battery: 0, storage: null, firmware: null, serialNumber: '7' });
  const devices = [{ address: 'far', rssi: -90 }, { address: 'unknown' }, { address: 'near', rssi: -40 }, { address: 'far', rssi: -70 }];
  expect(apply({}, { devices }).state.devices.map(({ address }) => address)).toEqual(['near', 'far', 'unknown']);
  expect(apply({ suppressDevices: true }, { devices }).state.devices).toEqual([]);
});

test('a clock that was set back holds up neither files nor notes', () => {
  const anHourAhead = NOW + 3_600_000;
  const before = { paired, state: 'ready', filesRead: true, entries: [file('a')], notesReadAt: anHourAhead, brake: { ...newBrake(), at: anHourAhead } } as const;
  expect(of(apply({ ...before, entries: [...before.entries] }, { state: 'ready' }).effects)).toBe('sync read-notes');
});

/** When files are fetched by themselves, in seconds, while the card is asked every second for ten minutes. */
function fetches(entriesAt: (second: number, fetched: number) => PenEntry[], statusAt: (second: number) => PenStatus = () => ({ state: 'ready' })) {
  let state: CardState = { ...initialState(), paired, state: 'ready' };
  const at: number[] = [];
  for (let second = 0; second < 600; second++) {
    const applied = apply({ ...state, filesRead: true, entries: entriesAt(second, at.length) }, statusAt(second), NOW + second * 1000);
    if (applied.effects.includes('sync')) at.push(second);
    state = applied.state;
  }
  return at;
}

test.each<[string, number[], Parameters<typeof fetches>]>([
  ['a file that never gets through', [0, 30, 60], [() => [file('a')]]],
  ['files that change all the time', [0, 30, 60, 90, 120, 150, 180, 210], [(_, fetched) => [file(fetched % 2 ? 'a' : 'b')]]],
  ['one of two gets through at the third try', [0, 30, 60, 90, 120, 150], [(_, fetched) => (fetched < 3 ? [file('a'), file('b')] : [file('a'), file('b', true)])]],
  ['a link that is lost once, after which the files are listed anew', [0, 22, 52, 82], [() => [file('a')], (second) => ({ state: second === 20 ? 'disconnected' : 'ready' })]],
  ['the shell is still busy for the page before, whose files are then listed anew', [21, 51, 81], [() => [file('a')], (second) => ({ state: 'ready', syncingName: second < 20 ? 'a' : '' })]],
  ['nothing waits', [], [() => [file('a', true)]]],
])('automatic transfers: %s', (_, expected, args) => expect(fetches(...args)).toEqual(expected));
