import { navigateTo } from '../core';
import { card, unsynced } from './state';
import { whenText } from './texts';

let searchWanted = false;

/** Opens the device page; `autoScan` looks for a card at once unless there is one. */
export function openDevicePage({ autoScan = false } = {}): void {
  searchWanted = autoScan;
  navigateTo('pendev');
}

/** Whether the page was opened to add a card. Told once: coming back to it searches for nothing. */
export function takeSearchWish(): boolean {
  const wanted = searchWanted;
  searchWanted = false;
  return wanted;
}

export interface CardEntry {
  title: string;
  status: string;
  open(): void;
}

export function entryOf(): CardEntry {
  const { paired } = card();
  return {
    title: paired ? '录音卡片' : '添加录音卡片',
    status: paired ? statusText() : '按卡片按键录音，自动同步',
    open: () => openDevicePage({ autoScan: !paired }),
  };
}

function statusText(): string {
  const { state, paired } = card();
  const waiting = unsynced(card()).length;
  if (state === 'ready') return `已连接 · ${waiting > 0 ? `待同步 ${waiting} 段` : '无待同步'}`;
  if (state === 'scanning') return '正在查找…';
  if (state === 'connecting') return '正在连接…';
  const last = whenText(paired?.lastConnectedAt);
  return last ? `未连接 · 上次连接 ${last}` : '未连接';
}
