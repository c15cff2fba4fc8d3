/*
 * Feeds `applyStatus` with shell statuses and compares the state and the ordered effects that come
 * back. Most cases run one poll through `apply`, which lays a few overrides over the initial
 * state. The tests of listed cards and of automatic transfers chain polls instead: each returned
 * state goes into the next call, so places in the list and the brake carry over. Time is passed in
 * as a number, so ten minutes of polling need no timers.
 */
import { describe, expect, test } from 'vitest';
import type { PenEntry, PenStatus } from '../shell';
import { applyStatus, type Effect } from './apply-status';
import { initialState, type CardState } from './state';
import { newBrake } from './sync-brake';

const paired = { address: 'A', name: 'Halvane-07' };
const file = (name: string, synced = false): PenEntry => ({ name, size: 1, durationMs: 1, synced });
const NOW = 1_000_000;

/**
 * `notesReadAt` defaults to `now`, so 'read-ledger' doesn't turn up merely because five seconds
 * have passed. The reply names the paired card by default, since a status without `paired` would
 * end the pairing; a case can still override it with null.
 */
function apply(before: Partial<CardState>, reply: PenStatus, now = NOW) {
  return applyStatus({ ...initialState(), notesReadAt: now, ...before }, { paired, ...reply }, now);
}

/** Without 'hand-over', which every status of a connected card triggers. */
const namesOf = (effects: Effect[]) => effects.filter((effect) => effect !== 'hand-over').join(' ');

describe('the connection to the card', () => {
  // The effects are joined into one string, so their order is checked as well as their presence.
  test.each<[string, Partial<CardState>, PenStatus, string]>([
    ['is made', { paired, state: 'connecting' }, { state: 'ready' }, 'connected'],
    [
      'is made during a reconnection',
      { paired, state: 'connecting', reconnecting: true },
      { state: 'ready' },
      'connected stop-reconnect',
    ],
    ['is lost', { paired, state: 'ready' }, { state: 'disconnected' }, 'disconnected start-reconnect'],
    ['is being restored by the shell', { paired, state: 'ready' }, { state: 'connecting' }, ''],
    ['is restored once after the start', { paired }, { state: 'idle' }, 'start-reconnect'],
    ['is not restored twice', { paired, bootReconnectTried: true }, { state: 'idle' }, ''],
    ['is not restored during a search', { paired, scanPhase: 'searching' }, { state: 'scanning' }, ''],
    ['ends with its pairing', { reconnecting: true, bootReconnectTried: true }, { paired: null }, 'stop-reconnect'],
    ['is the first to a card', {}, { state: 'ready' }, 'connected paired'],
    ['stays as it is', { paired, state: 'ready' }, { state: '' }, ''],
  ])('%s', (_, before, reply, effects) => expect(namesOf(apply(before, reply).effects)).toBe(effects));
});

test('a search for cards ends with the shell’s search, not because of an older status', () => {
  const reply = { state: 'disconnected', error: '系统蓝牙未开启', paired: null } as const;
  const search = { scanPhase: 'searching', connecting: 'A' } as const;
  // With `suppressDevices` set during a search, the reply counts as the state before that search:
  // its 'disconnected' doesn't pause the phase, and its error is dropped. A 'scanning' status
  // clears the flag.
  expect(apply({ ...search, suppressDevices: true }, reply).state).toMatchObject({ scanPhase: 'searching', error: '', btOff: false });
  // A card that the user has chosen during the search is still being connected.
  expect(apply(search, reply).state).toMatchObject({ scanPhase: 'paused', error: '系统蓝牙未开启', btOff: true, connecting: 'A' });
  // No search phase is set here, so `ignoreStaleError` alone keeps the error out.
  expect(apply({ ignoreStaleError: true }, reply).state).toMatchObject({ error: '', btOff: false });
});

test('the live text of a card’s recording stays until the next recording begins', () => {
  const first = { paired, state: 'ready', realtimeName: 'one', liveFinal: '旧', liveSuppressed: true } as const;
  const ended = apply(first, { state: 'ready' });
  expect([namesOf(ended.effects), ended.state.liveFinal]).toEqual(['end-live read-ledger', '旧']);
  // Two short recordings may follow each other between two polls.
  const next = apply(first, { state: 'ready', realtimeName: 'two' });
  // The name goes from 'one' straight to 'two' without an empty one between. The old stream still
  // has to end, and the new one clears the text and the suppression.
  expect([namesOf(next.effects), next.state.liveFinal, next.state.liveSuppressed]).toEqual(['end-live read-ledger', '', false]);
});

test('a stream that the shell is importing isn’t fetched, an interrupted one is', () => {
  const streaming: Partial<CardState> = { paired, state: 'ready', realtimeName: 'a', filesRead: true, entries: [file('a')] };
  expect(namesOf(apply(streaming, { state: 'ready' }).effects)).toBe('end-live read-ledger');
  // An ended stream joins `importing`, which keeps its file from being fetched from the card.
  // Being named in `interruptedName` exempts 'a' from that, so it is fetched like any waiting
  // file.
  expect(namesOf(apply(streaming, { state: 'ready', interruptedName: 'a' }).effects)).toBe('end-live read-ledger sync');
});

test('the end of a recording without a stream updates the list of files', () => {
  const ended = (before: Partial<CardState>) => {
    // The fall of `skippedRecording` from 1 to 0 marks the end of the recording.
    const recording: Partial<CardState> = { paired, state: 'ready', skippedRecording: 1, ...before };
    return namesOf(apply(recording, { state: 'ready', skippedRecording: 0 }).effects);
  };
  expect(ended({})).toBe('read-files');
  // The shell has the streamed sound already.
  expect(ended({ realtimeName: 'one' })).toBe('end-live read-ledger');
});

test('values that the card doesn’t support are null, and devices are sorted by signal', () => {
  const battery = { supportsBattery: true, battery: undefined };
  // `storageTotal` and `firmware` come without their `supports…` flags, so both end as null
  // although values were sent. Battery has its flag but no value and becomes 0.
  const { state } = apply({}, { ...battery, storageTotal: 5, firmware: '1', serialNumber: '7', supportsSerialNumber: true });
  expect(state).toMatchObject({ battery: 0, storage: null, firmware: null, serialNumber: '7' });
  // 'far' is reported twice, at -90 and -70, and must appear once. 'unknown' has no signal, counts
  // as -999 and goes last.
  const devices = [{ address: 'far', rssi: -90 }, { address: 'unknown' }, { address: 'near', rssi: -40 }, { address: 'far', rssi: -70 }];
  expect(apply({}, { devices }).state.devices.map(({ address }) => address)).toEqual(['near', 'far', 'unknown']);
  expect(apply({ suppressDevices: true }, { devices }).state.devices).toEqual([]);
});

test('listed cards keep their places when their signals change', () => {
  let state = initialState();
  const listed = (devices: PenStatus['devices']) => {
    state = apply(state, { state: 'scanning', devices }).state;
    return state.devices.map(({ address, rssi }) => `${address} ${rssi}`);
  };
  expect(listed([{ address: 'b', rssi: -60 }, { address: 'a', rssi: -50 }])).toEqual(['a -50', 'b -60']);
  // 'c' has the strongest signal, yet it goes behind the cards already listed. 'a' and 'b' keep
  // their order but take their new signals, -55 and -45.
  expect(listed([{ address: 'c', rssi: -40 }, { address: 'b', rssi: -45 }, { address: 'a', rssi: -55 }])).toEqual(['a -55', 'b -45', 'c -40']);
});

test('setting the phone’s clock back delays neither transfers nor reading the ledger', () => {
  // A plain difference for the ledger would be -3,600,000, below the limit of 5000 until the clock
  // had caught up. The absolute value is above it at once.
  const anHourAhead = NOW + 3_600_000;
  const brake = { ...newBrake(), at: anHourAhead };
  const before: Partial<CardState> = { paired, state: 'ready', filesRead: true, entries: [file('a')], notesReadAt: anHourAhead, brake };
  expect(namesOf(apply(before, { state: 'ready' }).effects)).toBe('sync read-ledger');
});

/**
 * `fetched` is the number of transfers begun so far, so a case can change its files in response to
 * them.
 */
type EntriesAt = (second: number, fetched: number) => PenEntry[];
type StatusAt = (second: number) => PenStatus;

/** The seconds of the automatic transfers, with a status every second for ten minutes. */
function fetches(entriesAt: EntriesAt, statusAt: StatusAt = () => ({ state: 'ready' })) {
  let state: CardState = { ...initialState(), paired, state: 'ready' };
  const at: number[] = [];
  for (let second = 0; second < 600; second++) {
    const entries = entriesAt(second, at.length);
    // No `readFiles` runs here, so the loop supplies its result before every poll: a fresh list
    // and `filesRead`. What `applyStatus` clears in one second is therefore back in the next.
    const applied = apply({ ...state, filesRead: true, entries }, statusAt(second), NOW + second * 1000);
    if (applied.effects.includes('sync')) at.push(second);
    state = applied.state;
  }
  return at;
}

const both = [file('a'), file('b')];
const oneDone = [file('a'), file('b', true)];
/**
 * The loss at 20 resets the brake. At 21 the new connection clears `filesRead`, so nothing counts
 * as waiting; the first fetch follows at 22, and the tries are counted afresh.
 */
const lostOnce: StatusAt = (second) => ({ state: second === 20 ? 'disconnected' : 'ready' });
/**
 * At 20 the shell's transfer ends, which empties `entries` and asks for a new list. The files are
 * back at 21, and the first fetch begins then.
 */
const busyFirst: StatusAt = (second) => ({ state: 'ready', syncingName: second < 20 ? 'a' : '' });

// Tries are 30 seconds apart, and an unchanged set of waiting files gets three. When one of two
// succeeds after the try at 60, the smaller set gets three more, at 90, 120 and 150. Files that
// change with every fetch don't go on forever: the eighth, at 210, is the last.
test.each<[string, number[], Parameters<typeof fetches>]>([
  ['a file that always fails', [0, 30, 60], [() => [file('a')]]],
  ['changing files', [0, 30, 60, 90, 120, 150, 180, 210], [(_, fetched) => [file(fetched % 2 ? 'a' : 'b')]]],
  ['one of two succeeds at the third try', [0, 30, 60, 90, 120, 150], [(_, fetched) => (fetched < 3 ? both : oneDone)]],
  ['the connection is lost once', [0, 22, 52, 82], [() => [file('a')], lostOnce]],
  ['the shell is still busy for an earlier page', [21, 51, 81], [() => [file('a')], busyFirst]],
  ['nothing waits', [], [() => [file('a', true)]]],
])('automatic transfers: %s', (_, expected, args) => expect(fetches(...args)).toEqual(expected));
