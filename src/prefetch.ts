import { fetchAhead } from './core';

// Screens that are opened later: fetched while nothing else happens, so that they open at once, without a network too.
const SCREENS: (() => Promise<unknown>)[] = [
  () => import('./core/search'),
  () => import('./core/messages'),
  () => import('./core/ui/help'),
  () => import('./imports/preflight'),
  () => import('./imports/task-actions'),
  () => import('./library/import-failure-sheet'),
  () => import('./legal/reader'),
];

const whenIdle = () => new Promise<void>((resolve) => ('requestIdleCallback' in window ? requestIdleCallback(() => resolve()) : setTimeout(resolve, 200)));

export async function prefetchScreens(): Promise<void> {
  for (const fetchScreen of SCREENS) {
    await whenIdle();
    await fetchAhead(fetchScreen);
  }
}
