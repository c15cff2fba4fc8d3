import { activeView, on } from '../core';
import { noteOrder } from '../imports';
import type { PenStatus } from '../shell';
import { applyStatus, type Effect } from './apply-status';
import { askStatus, importOrder, tell } from './bridge';
import { fetchFiles, readFiles, readNotes, tellOthers } from './files';
import { live } from './live';
import { showConnected } from './pairing';
import { startReconnect, stopReconnect } from './reconnect';
import { settings } from './settings';
import { card, changeCard, isFetching, ownUnsynced } from './state';
import { after } from './timers';
import { track } from './track';

// Everything that is known of the card's link comes from asking the shell for its status.

const FAST_MS = 1200;
/** The card may begin to record and stream at any time. */
const STANDBY_MS = 6000;

/** Somebody without a card is asked about three times after the start, in case the shell was slow to know. */
const firstLooks = [2500, 3500];

let asking = false;
let pause: number | undefined;

export function watchLink(): void {
  void poll();
  on('view-entered', hurry);
  on('card-changed', hurry);
}

/** Asks for the status, again and again for as long as somebody needs to know. */
async function poll(): Promise<void> {
  asking = true;
  const reply = await askStatus();
  asking = false;
  if (reply) take(reply);
  pause = needsToKnow() ? FAST_MS : card().paired ? STANDBY_MS : firstLooks.shift();
  if (pause) after(pause, 'poll', () => void poll());
}

function needsToKnow(): boolean {
  return activeView() === 'pendev' || card().connecting !== '' || isFetching(card()) || card().realtimeName !== '';
}

/** Doesn't wait for the end of a long pause when somebody needs to know now. */
function hurry(): void {
  if (!asking && pause !== FAST_MS && needsToKnow()) void poll();
}

function take(reply: PenStatus): void {
  const { state, effects } = applyStatus(card(), reply, Date.now());
  changeCard(state);
  for (const effect of effects) EFFECTS[effect]();
}

const EFFECTS: { [name in Effect]: () => void } = {
  connected: showConnected,
  disconnected: () => track('disconnected', { manual: card().manualDisconnect }),
  'start-reconnect': startReconnect,
  'stop-reconnect': stopReconnect,
  'end-live'() {
    live.end();
    // The shell imports it, unless it has nobody to do that for: then it waits among the others.
    if (settings.isOthers(card().paired?.address)) void readFiles();
  },
  'read-notes': () => void readNotes(),
  'read-files': () => void readFiles(),
  // Another user may have signed in since the card was asked.
  sync: () => void (settings.isOthers(card().paired?.address) ? readFiles() : fetchFiles(ownUnsynced(card()).map(({ name }) => name))),
  // Each time: the card streams by itself, and only from here does the shell get a token that is still good.
  'hand-over': () => void importOrder().then(([apiBase, current, ...wishes]) => {
    const { paired, realtimeName, skippedRecording } = card();
    // What somebody else was recording when the link broke isn't finished for this user.
    const isOthers = settings.isOthers(paired?.address);
    const token = isOthers ? '' : current;
    if (token) noteOrder('card', realtimeName ? [realtimeName] : []);
    tell('penStandby', apiBase, token, ...wishes);
    // Taken over before it records again: that will be for the new user.
    if (isOthers && current && !realtimeName && !skippedRecording) void readFiles();
  }),
  paired() {
    const { address, name = '' } = card().paired!;
    settings.rememberModel(address, name);
    if (!settings.isOthers(address)) settings.setOwner(address);
    tellOthers();
    if (card().state === 'ready' && !settings.guideSeen(address)) changeCard({ showGuide: true });
  },
};
