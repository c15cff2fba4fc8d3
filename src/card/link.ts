import { activeView, on } from '../core';
import { noteOrder } from '../imports';
import { whenUserLeaves } from '../net';
import type { PenStatus } from '../shell';
import { applyStatus, type Effect } from './apply-status';
import { askStatus, currentToken, importOrder, tell } from './bridge';
import { fetchFiles, readFiles, readNotes, tellOthers } from './files';
import { live } from './live';
import { showConnected } from './pairing';
import { startReconnect, stopReconnect } from './reconnect';
import { settings } from './settings';
import { card, changeCard, isAtWork, isFetching, ownUnsynced } from './state';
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

/** The shell imports by itself what the card streams, into the account of this token; "" for none. */
let standbyToken: string | undefined;

function standBy(token: string): void {
  standbyToken = token;
  tell('penStandby', ...importOrder(token));
}

export function watchLink(): void {
  // The next status may come after the next user's first recording.
  whenUserLeaves(() => standBy(''));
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
  'end-live': live.end,
  'read-notes': () => void readNotes(),
  'read-files': () => void readFiles(),
  // Another user may have signed in since the card was asked.
  sync: () => void (settings.isOthers(card().paired?.address) ? readFiles() : fetchFiles(ownUnsynced(card()).map(({ name }) => name))),
  // Each time: the card streams by itself, and only from here does the shell get a token that is still good.
  'hand-over': () => void currentToken().then((current) => {
    const { paired, realtimeName } = card();
    const hadNobody = standbyToken === '';
    // What somebody else was recording when the link broke isn't finished for this user.
    const token = settings.isOthers(paired?.address) ? '' : current;
    if (token) noteOrder('card', realtimeName ? [realtimeName] : []);
    standBy(token);
    // What it has recorded for nobody waits on it, and what it records from now on is this user's.
    if (hadNobody && current && !isAtWork(card())) void readFiles();
  }),
  paired() {
    const { address, name = '' } = card().paired!;
    settings.rememberModel(address, name);
    if (!settings.isOthers(address)) settings.setOwner(address);
    tellOthers();
    if (card().state === 'ready' && !settings.guideSeen(address)) changeCard({ showGuide: true });
  },
};
