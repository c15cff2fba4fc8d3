import { App, emit } from '../core';

// What the detail shows: the open record, on one of its tabs.

declare module '../core/events' {
  interface AppEvents {
    /** Something on the shown screen is different; it is drawn again. */
    'detail-changed': void;
  }
}

/** An archived translation has two of its own in place of the first two. */
export type Tab = 'summary' | 'transcript' | 'chat' | 'talksum' | 'duo';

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
