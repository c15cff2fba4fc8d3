import { activeView, on } from '../core';
import { imports, noteOrder } from '../imports';
import { isFirstUser, whenUserLeaves } from '../net';
import { injected, type PenStatus } from '../shell';
import { applyStatus, type Effect } from './apply-status';
import { askStatus, currentToken, importArguments } from './bridge';
import { fetchFiles, readFiles, readLedger } from './files';
import { live } from './live';
import { showConnected } from './pairing';
import { startReconnect, stopReconnect } from './reconnect';
import { settings } from './settings';
import { card, changeCard, isAtWork, isFetching, toFetch } from './state';
import { after } from './timers';
import { track } from './track';

// Polls the shell for the card's status, and runs the effects of each answer.

const FAST_MS = 1200;
/** For a paired card: it may start to record and stream at any time. */
const STANDBY_MS = 6000;

/** The shell imports a stream within seconds. */
const IMPORT_MS = 60_000;

/** Without a paired card, the shell is asked three times after the start only: it may learn of its card late. */
const firstPauses = [2500, 3500];

let asking = false;
let pause: number | undefined;

/** The token with which the shell imports the card's streams automatically; "" for none. */
let standbyToken: string | undefined;

function setStandbyToken(token: string): void {
  standbyToken = token;
  injected.tell('penStandby', ...importArguments(token));
}

export function watchLink(): void {
  // At once, for the next status may come after the next user's first recording.
  whenUserLeaves(() => setStandbyToken(''));
  void poll();
  on('view-entered', pollIfNeeded);
  on('card-changed', pollIfNeeded);
}

/** Asks for the status, and plans the next poll. */
async function poll(): Promise<void> {
  asking = true;
  const reply = await askStatus();
  asking = false;
  if (reply) apply(reply);
  pause = needsFastPolls() ? FAST_MS : card().paired ? STANDBY_MS : firstPauses.shift();
  if (pause) after(pause, 'poll', () => void poll());
}

function needsFastPolls(): boolean {
  return activeView() === 'pendev' || card().connecting !== '' || isFetching(card()) || card().realtimeName !== '';
}

/** Ends a long pause when fast polls are needed. */
function pollIfNeeded(): void {
  if (!asking && pause !== FAST_MS && needsFastPolls()) void poll();
}

function apply(reply: PenStatus): void {
  const { state, effects } = applyStatus(card(), reply, Date.now());
  changeCard(state);
  for (const effect of effects) EFFECTS[effect]();
}

/** A minute after a stream, reads whether the shell has left it on the card, for example because the phone is full. */
function readLeft(): void {
  after(IMPORT_MS, 'import', async () => {
    // On a slow line, or while the service is down, an import takes longer.
    const isImporting = imports.tasks().some(({ sourceKind, recId, userState, isPlanned }) =>
      sourceKind === 'pen' && !recId && (userState !== 'failed' || isPlanned));
    if (isImporting || !navigator.onLine) return readLeft();
    // What is under way reads the list at its end.
    if (card().state === 'ready' && !isAtWork(card())) await readFiles();
    // After the list: by the old one, an imported stream would be fetched.
    changeCard({ importing: [] });
  });
}

const EFFECTS: { [name in Effect]: () => void } = {
  connected: showConnected,
  disconnected: () => track('disconnected', { manual: card().manualDisconnect }),
  'start-reconnect': startReconnect,
  'stop-reconnect': stopReconnect,
  'end-live'() {
    live.end();
    // A shell that can't import streams leaves the recording on the card.
    if (!injected.has('penStandby')) {
      changeCard({ importing: [] });
      return void readFiles();
    }
    readLeft();
  },
  'read-ledger': () => void readLedger(),
  'read-files': () => void readFiles(),
  // Another user may have signed in since the list was read.
  sync() {
    if (settings.belongsToOther(card().paired?.address)) void readFiles();
    else void fetchFiles(toFetch(card()).map(({ name }) => name));
  },
  // With every status: the card may start a stream at any time, for which the shell needs a valid token.
  'hand-over': () => void currentToken().then((current) => {
    const { paired, realtimeName } = card();
    const hadNoUser = standbyToken === '';
    // The card may still finish a recording of another user.
    const token = settings.belongsToOther(paired?.address) ? '' : current;
    if (token) noteOrder('card', realtimeName ? [realtimeName] : []);
    setStandbyToken(token);
    // Files recorded without a signed-in user are still on the card.
    if (hadNoUser && current && !isAtWork(card())) void readFiles();
  }),
  paired() {
    const { address, name = '' } = card().paired!;
    settings.rememberModel(address, name);
    if (isFirstUser()) settings.claimUnowned(address);
    if (card().state === 'ready' && !settings.guideSeen(address)) changeCard({ showGuide: true });
  },
};
