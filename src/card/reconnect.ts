import { injected } from '../shell';
import { settings } from './settings';
import { card, changeCard } from './state';
import { after, stop } from './timers';
import { track } from './track';

// Restores a lost connection in the background, for ten minutes. Cards disconnect often: out of range, with an empty battery,
// or because the phone saves power.

const PAUSES_MS = [3000, 5000, 10_000, 20_000, 30_000, 60_000];
/** Ten minutes of tries. Counted, for the clock goes on while the phone sleeps and no try is made. */
const MAX_TRIES = 13;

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
  if (reconnectStep >= MAX_TRIES) {
    changeCard({ reconnecting: false, reconnectGaveUp: true });
    if (!reconnectGaveUp) track('reconnect_give_up');
    return;
  }
  changeCard({ reconnectStep: reconnectStep + 1 });
  // With the address, for the shell forgets its last card when the app ends.
  injected.tell('penConnect', paired.address);
  plan();
}
