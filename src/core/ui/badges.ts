import { API, read } from '../../net';
import { define } from '../app';

declare module '../app' {
  interface AppOperations {
    /** Sets a count badge; 0 hides it. */
    _updateBadge(elementId: string, count: number): void;
    _prefetchBadges(): Promise<void>;
  }
}

export function updateBadge(elementId: string, count: number): void {
  const badge = document.getElementById(elementId);
  if (!badge) return;
  badge.hidden = !(count > 0);
  badge.textContent = count > 99 ? '99+' : String(count);
}

/** Length of a list on the service; 0, which shows no badge, when it can't be read. */
async function countOf(address: string, list: string): Promise<number> {
  const data = await read<{ [name: string]: unknown }>(address).catch(() => undefined);
  const items = data?.[list];
  return Array.isArray(items) ? items.length : 0;
}

/** Fills the badges that exist; without any, no request is sent. */
async function fill(ids: string[], address: string, list: string): Promise<void> {
  if (!ids.some((id) => document.getElementById(id))) return;
  const count = await countOf(address, list);
  for (const id of ids) updateBadge(id, count);
}

async function prefetchBadges(): Promise<void> {
  await Promise.all([
    fill(['kx-bb-init-badge', 'kx-pill-init-badge'], API.initiativesList, 'initiatives'),
    // exists only on legacy surfaces
    fill(['kx-pill-conf-badge'], API.conflictsList, 'conflicts'),
  ]);
  // Has the service prepare the weekly insight, so that it opens fast. The reply isn't used.
  void read(API.aggInsight(7)).catch(() => undefined);
}

export function installBadges(): void {
  define({ _updateBadge: updateBadge, _prefetchBadges: prefetchBadges });
}
