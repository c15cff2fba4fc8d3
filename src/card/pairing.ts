import { latest } from '../core';
import { injected } from '../shell';
import { ask, dropLink, knowsCards, outdateStatus } from './bridge';
import { readFiles } from './files';
import { settings } from './settings';
import { card, changeCard } from './state';
import { after, stop } from './timers';
import { track } from './track';

const SEARCH_MS = 60_000;
const HINT_MS = 15_000;
const CONNECT_MS = 15_000;
const HOLD_MS = 1500;

/** The permission dialog of a search may stay open after its end. */
const searches = latest();

/** Searches for cards, for a minute. The user then chooses one to connect. */
export async function search(): Promise<void> {
  if (!knowsCards()) return;
  const isFree = dropAttempt();
  injected.tell('penStopScan');
  changeCard({
    state: 'scanning', scanPhase: 'searching', devices: [], suppressDevices: true,
    error: '', btOff: false, ignoreStaleError: false, connectFailed: '', justConnected: false,
  });
  after(HINT_MS, 'hint', () => card().scanPhase === 'searching' && changeCard({ scanPhase: 'hinting' }));
  const isNewest = searches.begin();
  try {
    await isFree;
    if (injected.has('penRequestPermission')) {
      const { granted } = (await ask('申请蓝牙权限', 'penRequestPermission')) ?? {};
      if (!isNewest()) return;
      if (!granted) throw new Error('需要蓝牙权限');
    }
    await ask('开始查找', 'penScan', SEARCH_MS);
    outdateStatus();
    if (isNewest()) changeCard({ suppressDevices: false });
    else if (!card().scanPhase) injected.tell('penStopScan');
  } catch (error) {
    // Some shells answer only at the end of the search: the status has reported its beginning.
    if (!isNewest() || !card().suppressDevices) return;
    stop('hint');
    changeCard({ state: 'disconnected', scanPhase: 'paused', suppressDevices: false, error: (error as Error).message });
  }
}

/** Connects the card that the user has chosen. Only a status of "ready" counts as success. */
export async function connect(address: string): Promise<void> {
  if (!knowsCards() || !address || card().connecting) return;
  stop('hint', 'hold');
  if (card().paired?.address !== address) settings.claimUnowned(address);
  changeCard({ connecting: address, error: '', connectFailed: '', ignoreStaleError: false });
  after(CONNECT_MS, 'connect', () => {
    // The list of files has arrived before the next status.
    if (card().state === 'ready') return;
    injected.tell('penDisconnect');
    track('connect_timeout', { ms: CONNECT_MS });
    changeCard({ connecting: '', connectFailed: address });
  });
  try {
    await ask('连接', 'penConnect', address);
  } catch (error) {
    if (card().connecting !== address) return;
    stop('connect');
    changeCard({ connecting: '', connectFailed: address, error: (error as Error)?.message || '连接失败' });
  }
}

/** Cancels a connection attempt. Resolves once the shell has disconnected. */
export async function dropAttempt(): Promise<void> {
  stop('hint', 'connect', 'hold');
  if (!card().connecting) return;
  changeCard({ connecting: '' });
  await dropLink();
}

/** Shows for a moment that the card is connected, and reads its files. */
export function showConnected(): void {
  stop('hint', 'connect');
  track('connected');
  void readFiles();
  after(HOLD_MS, 'hold', () => changeCard({ justConnected: false }));
}

/** Ends the search. A connection attempt continues in the background. */
export function leavePairing(): void {
  searches.begin();
  stop('hint', 'hold');
  const { state, scanPhase, connecting } = card();
  // The status may still be from before the search.
  if ((state === 'scanning' || scanPhase) && !connecting) injected.tell('penStopScan');
  changeCard({ scanPhase: '', justConnected: false, connectFailed: '' });
}
