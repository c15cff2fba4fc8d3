import { beginningOf, kxConfirmDialog, toast } from '../core';
import { injected } from '../shell';
import { ask, command, dropLink } from './bridge';
import { readFiles } from './files';
import { connect, dropAttempt, leavePairing } from './pairing';
import { startReconnect, stopReconnect } from './reconnect';
import { settings } from './settings';
import { card, changeCard } from './state';
import { after } from './timers';
import { track } from './track';

export const UNNAMED = 'Odalen 卡片';

/** Ends the connection. It isn't restored automatically, only by the user or by the card's own key. */
export async function disconnect(): Promise<void> {
  if (!card().paired) return;
  stopReconnect();
  changeCard({ manualDisconnect: true, reconnectGaveUp: false, state: 'disconnected', entries: [] });
  track('manual_disconnect');
  await dropLink();
}

export function reconnect(): void {
  changeCard({ manualDisconnect: false, reconnectGaveUp: false, connectFailed: '' });
  // Without automatic reconnection, one attempt.
  if (settings.reconnects()) startReconnect();
  else void connect(card().paired?.address ?? '');
}

export function giveUpReconnect(): void {
  stopReconnect();
  changeCard({ reconnectGaveUp: true });
}

/** Ends the guide that follows the first connection of a card. */
export function endGuide(): void {
  settings.markGuideSeen(card().paired?.address ?? '');
  changeCard({ showGuide: false, justConnected: false });
}

export function setReconnects(on: boolean): void {
  settings.setReconnects(on);
  if (!on) stopReconnect();
  else if (card().state !== 'ready') startReconnect();
  changeCard({});
}

export function askToForget(): void {
  const { paired } = card();
  if (!paired || !injected.has('penForget')) return;
  const name = paired.name || '录音卡片';
  const model = settings.modelOf(paired.address);
  kxConfirmDialog({
    title: '解除绑定？',
    body: [
      model && model !== name ? `${name}（${model}）` : name,
      '已录内容不受影响，重新配对即可继续使用',
      '卡片上已录的内容不会被删除',
    ].join('\n'),
    okLabel: '解除绑定',
    onOk: () => void forget(),
  });
}

/** Disconnects first: a connection attempt still under way would pair the card again. */
async function forget(): Promise<void> {
  stopReconnect();
  await dropLink();
  try {
    await command(ask('解除绑定', 'penForget'));
  } catch {
    return toast('没有解除绑定，请稍后再试');
  }
  injected.tell('penStopScan');
  stopReconnect();
  void dropAttempt();
  leavePairing();
  changeCard({ paired: null, state: 'disconnected', entries: [], devices: [], suppressDevices: true, showGuide: false, devicePane: '' });
  track('forget');
}

export const MAX_NAME_LENGTH = 24;

/** Changes the card's name in this app, not on the card. */
export async function rename(text: string): Promise<void> {
  const name = beginningOf(text.trim(), MAX_NAME_LENGTH).trim();
  const { paired } = card();
  if (!paired || !name || name === paired.name) return;
  await command(ask('重命名', 'penRename', name));
  changeCard({ paired: { ...paired, name } });
  track('rename');
}

const DONE_MS = 2200;

export async function refresh(): Promise<void> {
  if (card().refreshState === 'doing') return;
  changeCard({ refreshState: 'doing' });
  if (!(await readFiles())) {
    changeCard({ refreshState: '' });
    return toast('没有读到卡片上的录音，请稍后再试');
  }
  changeCard({ refreshState: 'done' });
  after(DONE_MS, 'refresh', () => changeCard({ refreshState: '' }));
}

export function openBluetoothSettings(): void {
  if (!injected.has('penOpenBluetoothSettings')) return;
  injected.tell('penOpenBluetoothSettings');
  // The shell reports the error until the next search: back from the settings, the user can begin one.
  changeCard({ btOff: false, error: '', ignoreStaleError: true });
  track('open_bt_settings');
}
