import type { PenStatus } from '../shell';
import { eachOnce } from '../core/lists/each-once';
import { isFetching, NO_LIVE_TEXT, toFetch, type CardState } from './state';
import { mayFetch, newBrake, noteFetch } from './sync-brake';

/** An action that a status triggers, beside the change of the state. */
export type Effect =
  /** The card is connected, by the user or automatically. */
  | 'connected'
  | 'disconnected'
  | 'start-reconnect'
  | 'stop-reconnect'
  | 'end-live'
  | 'read-ledger'
  | 'read-files'
  | 'sync'
  | 'hand-over'
  /** Another card is paired than before. */
  | 'paired';

/** The shell's ledger names the import of a stream only seconds after the stream has ended. */
const LEDGER_EVERY_MS = 5000;

/** Works out the new state from the shell's status, and the effects to run, in order. */
export function applyStatus(before: CardState, reply: PenStatus, now: number): { state: CardState; effects: Effect[] } {
  const state = { ...before };
  const effects: Effect[] = [];

  state.state = reply.state || before.state;
  const ready = state.state === 'ready';
  const down = !ready && state.state !== 'connecting';

  if (ready && before.state !== 'ready') {
    Object.assign(state, { connecting: '', connectFailed: '', scanPhase: '', error: '', filesRead: false, justConnected: true });
    effects.push('connected');
  }
  if (before.reconnecting && (ready || !before.paired)) effects.push('stop-reconnect');
  if (ready) {
    Object.assign(state, { reconnectGaveUp: false, manualDisconnect: false });
  } else if (before.state === 'ready' && down) {
    effects.push('disconnected', 'start-reconnect');
  } else if (!before.bootReconnectTried && before.paired && down && !before.connecting && !before.scanPhase) {
    // At the start, restore the connection of the last session once.
    state.bootReconnectTried = true;
    effects.push('start-reconnect');
  }

  // Until the requested search has begun, the shell still reports the state before it.
  if (state.state === 'scanning' && state.scanPhase) state.suppressDevices = false;
  if (!state.suppressDevices || !state.scanPhase) {
    if (state.state === 'disconnected' && (state.scanPhase === 'searching' || state.scanPhase === 'hinting')) state.scanPhase = 'paused';
    if (!before.ignoreStaleError) {
      state.error = reply.error || state.error;
      state.btOff = /蓝牙(未开启|不可用)/.test(reply.error ?? '');
    }
  }

  state.syncingName = reply.syncingName ?? '';
  for (const field of ['syncReceived', 'syncTotal', 'syncDone', 'syncTotalCount'] as const) state[field] = reply[field] ?? 0;

  state.realtimeName = reply.realtimeName ?? '';
  // The length of an ended stream stays on screen.
  state.realtimeReceived = reply.realtimeReceived || (state.realtimeName ? 0 : before.realtimeReceived);
  const otherStream = state.realtimeName !== before.realtimeName;
  if (before.realtimeName && otherStream) {
    effects.push('end-live', 'read-ledger');
    // An interrupted one stays on the card until it is fetched.
    if (reply.interruptedName !== before.realtimeName) state.importing = [...before.importing, before.realtimeName];
  }
  if (state.realtimeName && otherStream) Object.assign(state, NO_LIVE_TEXT, { liveSuppressed: false });

  // The shell has finished a transfer for an earlier page: only a new list shows its result.
  if (ready && !before.syncing && before.syncingName && !state.syncingName) {
    state.entries = [];
    effects.push('read-files');
  }
  // The owners of the files are known after the card has listed them.
  const waiting = state.filesRead ? toFetch(state) : [];
  if (ready && !isFetching(state) && !before.syncSuppressed && waiting.length > 0 && mayFetch(before.brake, waiting, now)) {
    state.brake = noteFetch(before.brake, waiting, now);
    effects.push('sync');
  }
  if (!ready) Object.assign(state, { syncSuppressed: false, brake: newBrake() });
  if (ready && Math.abs(now - before.notesReadAt) > LEDGER_EVERY_MS && !effects.includes('read-ledger')) effects.push('read-ledger');

  state.interruptedName = reply.interruptedName ?? '';
  state.interruptedBytes = reply.interruptedBytes ?? 0;
  state.skippedRecording = reply.skippedRecording ?? before.skippedRecording;
  // A recording without a stream has ended: its file can be fetched.
  if (ready && !before.realtimeName && state.skippedRecording < before.skippedRecording) effects.push('read-files');
  if (ready) effects.push('hand-over');

  // A card without a signal strength counts as the farthest.
  const strength = ({ rssi }: { rssi?: number }) => rssi || -999;
  const nearest = [...(reply.devices ?? [])].sort((one, other) => strength(other) - strength(one));
  // A listed card keeps its place: somebody may be about to tap it.
  const listed = state.devices.flatMap((card) => nearest.find(({ address }) => address === card.address) ?? []);
  // A search may list a card several times.
  state.devices = state.suppressDevices ? [] : eachOnce([...listed, ...nearest], ({ address }) => address);
  state.paired = reply.paired?.address ? reply.paired : null;
  if (state.paired && state.paired.address !== before.paired?.address) effects.push('paired');

  state.battery = reply.supportsBattery === true ? (reply.battery ?? 0) : null;
  state.storage = reply.supportsStorage === true ? { free: reply.storageFree ?? 0, total: reply.storageTotal ?? 0 } : null;
  state.firmware = reply.supportsFirmwareVersion === true ? (reply.firmware ?? '') : null;
  state.serialNumber = reply.supportsSerialNumber === true ? (reply.serialNumber ?? '') : null;
  return { state, effects };
}
