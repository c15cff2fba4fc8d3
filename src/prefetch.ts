import { allViews, fetchAhead } from './core';

/** Parts that open over a screen. */
const PARTS: (() => Promise<unknown>)[] = [
  () => import('./recording/captions/session'),
  () => import('./search/panel'),
  () => import('./results'),
  () => import('./messages/sheet'),
  () => import('./core/ui/help'),
  () => import('./imports/task-actions'),
  () => import('./library/import-failure-sheet'),
  () => import('./legal/reader'),
  () => import('./translation/photo'),
  () => import('./detail/export/export-sheet'),
  () => import('./detail/summary/template-sheet'),
  () => import('./detail/report/report-sheet'),
];

const whenIdle = () => new Promise<void>((resolve) => ('requestIdleCallback' in window ? requestIdleCallback(() => resolve()) : setTimeout(resolve, 200)));

/** Fetches what is opened later while nothing else happens, so that it opens at once, without a network too. */
export async function prefetchScreens(): Promise<void> {
  const screens = allViews().filter(({ older }) => !older).map(({ screen }) => screen);
  for (const fetchPart of [...screens.filter((screen) => typeof screen === 'function'), ...PARTS]) {
    await whenIdle();
    await fetchAhead(fetchPart);
  }
}
