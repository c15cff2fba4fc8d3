import { API, read } from '../net';
import { define } from './app';

declare module './app' {
  interface AppOperations {
    /** Sets a count badge; 0 hides it. */
    _updateBadge(elementId: string, count: number): void;
    _prefetchBadges(): Promise<void>;
  }
}

function updateBadge(elementId: string, count: number): void {
  const badge = document.getElementById(elementId);
  if (!badge) return;
  badge.hidden = !(count > 0);
  badge.textContent = count > 99 ? '99+' : String(count);
}

/** What can't be counted shows no badge. */
async function countOf(address: string, list: string): Promise<number> {
  const data = await read<{ [name: string]: unknown }>(address).catch(() => undefined);
  const items = data?.[list];
  return Array.isArray(items) ? items.length : 0;
}

async function prefetchBadges(): Promise<void> {
  const [initiatives, conflicts] = await Promise.all([
    countOf(API.initiativesList, 'initiatives'),
    countOf(API.conflictsList, 'conflicts'),
  ]);
  updateBadge('kx-bb-init-badge', initiatives);
  updateBadge('kx-pill-init-badge', initiatives);
  updateBadge('kx-pill-conf-badge', conflicts);
  // Makes the service prepare the weekly insight, so that it opens fast; the answer isn't needed.
  void read(API.aggInsightWeekly).catch(() => undefined);
}

export function installBadges(): void {
  define({ _updateBadge: updateBadge, _prefetchBadges: prefetchBadges });
}
