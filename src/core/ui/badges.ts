import { API, read, whenUserLeaves } from '../../net';
import { define } from '../app';
import { countOf } from '../records';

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

/** Sets the badges that exist to the length of a list on the service; 0 if it can't be read. Without badges, no request is sent. */
async function fill(ids: string[], address: string, list: string): Promise<void> {
  if (!ids.some((id) => document.getElementById(id))) return;
  const data = await read<{ [name: string]: unknown }>(address).catch(() => undefined);
  for (const id of ids) updateBadge(id, countOf(data?.[list]));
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
  whenUserLeaves(() => updateBadge('kx-bb-init-badge', 0));
}
