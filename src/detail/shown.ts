import { App, emit } from '../core';

// The open record's selected tab, and redraws of its screen.

declare module '../core/events' {
  interface AppEvents {
    /** The record's screen must be redrawn. */
    'detail-changed': void;
  }
}

/** An archived translation has `talksum` and `duo` in place of the first two. */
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
