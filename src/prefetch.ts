import { allViews, fetchAhead } from './core';

/** Parts that open over a screen. */
const PARTS: (() => Promise<unknown>)[] = [
  () => import('./recording/captions/session'),
  () => import('./search/panel'),
  () => import('./results'),
  () => import('./messages/sheet'),
  () => import('./core/ui/help'),
  () => import('./imports/remove-or-retry'),
  () => import('./library/import-failure-sheet'),
  () => import('./legal/reader'),
  () => import('./translation/photo'),
  () => import('./detail/export/export-sheet'),
  () => import('./detail/summary/template-sheet'),
  () => import('./detail/report/report-sheet'),
];

const whenIdle = () => new Promise<void>((resolve) => ('requestIdleCallback' in window ? requestIdleCallback(() => resolve()) : setTimeout(resolve, 200)));

const AGAIN_MS = 10_000;

/**
 * Many browsers never ask again for a script that they have once failed to import: the screen would stay shut until the
 * page starts anew. So the files come first; a plain request can be repeated. The service worker, where there is one, holds them.
 */
async function bringFiles(): Promise<void> {
  if (import.meta.env.DEV || navigator.serviceWorker?.controller) return;
  for (const address of JSON.parse(await bring('/odalen/files.json')) as string[]) await bring(address);
}

async function bring(address: string): Promise<string> {
  for (;;) {
    await whenIdle();
    try {
      const response = await fetch(address);
      const text = await response.text();
      // A gateway's page is no file. One that is gone will never come.
      if (response.status < 500) return text;
    } catch {
      // the line was lost
    }
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
  }
}

/** Fetches what is opened later while nothing else happens, so that it opens at once, without a network too. */
export async function prefetchScreens(): Promise<void> {
  await bringFiles();
  const screens = allViews().filter(({ legacy }) => !legacy).map(({ screen }) => screen);
  for (const fetchPart of [...screens.filter((screen) => typeof screen === 'function'), ...PARTS]) {
    await whenIdle();
    await fetchAhead(fetchPart);
  }
}
