import { tell } from './bridge';
import { settings } from './settings';
import { card, changeCard } from './state';
import { after, stop } from './timers';
import { track } from './track';

// A card loses its link all the time: out of reach, empty, or the phone has cut it to save power. Nobody is told; it
// is called back for a while.

const PAUSES_MS = [3000, 5000, 10_000, 20_000, 30_000, 60_000];
/** Ten minutes of them. The clock says nothing: it goes on while the phone sleeps, and nobody calls the card then. */
const MOST_TRIES = 13;

export function startReconnect(): void {
  const { reconnecting, paired, manualDisconnect } = card();
  if (reconnecting || !paired || manualDisconnect || !settings.reconnects()) return;
  changeCard({ reconnecting: true, reconnectStep: 0 });
  track('reconnect_start');
  plan();
}

export function stopReconnect(): void {
  stop('reconnect');
  changeCard({ reconnecting: false, reconnectStep: 0 });
}

function plan(): void {
  after(PAUSES_MS[card().reconnectStep] ?? PAUSES_MS.at(-1)!, 'reconnect', attempt);
}

function attempt(): void {
  const { paired, reconnectStep, reconnectGaveUp } = card();
  // Connecting to a forgotten card would make the shell pair it again.
  if (!paired) return stopReconnect();
  if (reconnectStep >= MOST_TRIES) {
    changeCard({ reconnecting: false, reconnectGaveUp: true });
    if (!reconnectGaveUp) track('reconnect_give_up');
    return;
  }
  changeCard({ reconnectStep: reconnectStep + 1 });
  // Its own choice of a card doesn't outlive the app.
  tell('penConnect', paired.address);
  plan();
}
