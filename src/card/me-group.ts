/*
 * Renders the card's row on the Me page and repaints it with each change of the card until the
 * signal aborts. A tap opens the device page, which starts a search only if no card is paired.
 */
import { html, render } from 'lit-html';
import { on } from '../core';
import { row } from '../me';
import { openDevicePage } from './entry';
import { card, unsynced } from './state';
import { whenText } from './texts';

/** The card's row on the Me page. */
export function cardGroup(host: HTMLElement, signal: AbortSignal): void {
  const paint = () => {
    const { paired } = card();
    const title = paired ? '录音卡片' : '添加录音卡片';
    render(
      html`<h2 class="rows-title">设备</h2>
        <div class="rows">${row({ id: 'card', icon: 'recorder', title, note: note() }, () => openDevicePage({ autoScan: !paired }))}</div>`,
      host,
    );
  };
  on('card-changed', paint, signal);
  paint();
}

/**
 * Pairing is checked first, so a search for a first card still shows the invitation. Connected
 * with two unsynced files, it reads 已连接 · 待同步 2 段.
 */
function note(): string {
  const { state, paired } = card();
  if (!paired) return '按卡片按键录音，自动同步';
  const waiting = unsynced(card()).length;
  if (state === 'ready') return `已连接 · ${waiting > 0 ? `待同步 ${waiting} 段` : '无待同步'}`;
  if (state === 'scanning') return '正在查找…';
  if (state === 'connecting') return '正在连接…';
  const last = whenText(paired.lastConnectedAt);
  return last ? `未连接 · 上次连接 ${last}` : '未连接';
}
