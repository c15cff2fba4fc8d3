import { App, emit, type Recording } from '../core';

// What the detail shows: the open record, on one of its tabs.

declare module '../core/events' {
  interface AppEvents {
    /** Something on the shown screen is different; it is drawn again. */
    'detail-changed': void;
  }
}

export type Tab = 'summary' | 'transcript' | 'chat';

export const shown: { tab: Tab } = { tab: 'summary' };

export function repaint(): void {
  emit('detail-changed');
}

export function showTab(tab: Tab): void {
  shown.tab = tab;
  repaint();
}

export function isShown(id: string): boolean {
  return App.activeRecord?.id === id;
}

/** Puts what the service has accepted into the open record; another record that was opened meanwhile stays as it is. */
export function amend(id: string, change: (record: Recording) => Partial<Recording>): void {
  const record = App.activeRecord;
  if (record?.id !== id) return;
  App.activeRecord = { ...record, ...change(record) };
  emit('record-changed', App.activeRecord);
}
