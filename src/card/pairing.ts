import { ask, cardBridge, order, tell } from './bridge';
import { readFiles } from './files';
import { settings } from './settings';
import { card, changeCard } from './state';
import { after, stop } from './timers';
import { track } from './track';

const SEARCH_MS = 60_000;
const HINT_MS = 15_000;
const CONNECT_MS = 15_000;
const HOLD_MS = 1500;

/** Looks for cards for a minute. Nothing is connected before the user has chosen. */
export async function search(): Promise<void> {
  if (!cardBridge()) return;
  const isFree = dropAttempt();
  tell('penStopScan');
  changeCard({
    state: 'scanning', scanPhase: 'searching', scanStarting: true, devices: [], suppressDevices: false,
    error: '', btOff: false, ignoreStaleError: false, connectFailed: '', justConnected: false,
  });
  after(HINT_MS, 'hint', () => card().scanPhase === 'searching' && changeCard({ scanPhase: 'hinting' }));
  const mine = (searches += 1);
  try {
    await isFree;
    const { granted } = (await ask('申请蓝牙权限', 'penRequestPermission')) ?? {};
    if (mine !== searches) return;
    if (!granted) throw new Error('需要蓝牙权限');
    await order('开始查找', 'penScan', SEARCH_MS);
    if (mine === searches) changeCard({ scanStarting: false });
    else if (!card().scanPhase) tell('penStopScan');
  } catch (error) {
    if (mine !== searches) return;
    stop('hint');
    changeCard({ state: 'disconnected', scanPhase: 'paused', scanStarting: false, error: (error as Error).message });
  }
}

/** The permission dialog may outlast the search that has opened it. */
let searches = 0;

/** Connects the card that the user has chosen. Only a status that says so counts as success. */
export async function connect(address: string): Promise<void> {
  if (!cardBridge() || !address || card().connecting) return;
  stop('hint', 'hold');
  if (card().paired?.address !== address) settings.begin(address);
  changeCard({ connecting: address, error: '', connectFailed: '', ignoreStaleError: false });
  after(CONNECT_MS, 'connect', () => {
    // The list of its files has told sooner than the next status.
    if (card().state === 'ready') return;
    tell('penDisconnect');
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

/** Gives up a connection that is still being made; resolves once the shell has. */
export async function dropAttempt(): Promise<void> {
  stop('hint', 'connect', 'hold');
  if (!card().connecting) return;
  changeCard({ connecting: '' });
  await order('断开连接', 'penDisconnect').catch(() => undefined);
}

/** The link is up: says so for a moment and reads what is on the card. */
export function showConnected(): void {
  stop('hint', 'connect');
  track('connected');
  void readFiles();
  after(HOLD_MS, 'hold', () => changeCard({ justConnected: false }));
}

/** Ends a search for a card. One that the user has chosen goes on being connected: nobody has to wait for that. */
export function leavePairing(): void {
  searches += 1;
  stop('hint', 'hold');
  if (card().state === 'scanning' && !card().connecting) tell('penStopScan');
  changeCard({ scanPhase: '', scanStarting: false, justConnected: false, connectFailed: '' });
}
