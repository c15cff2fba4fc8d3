import { allViews, fetchAhead } from './core';
import { prepare } from './core/places/navigation';
import { openable } from './core/ui/opener';

/** Modules that are opened without an `opener`. */
const PARTS: (() => Promise<unknown>)[] = [
  () => import('./recording/captions/session'),
  () => import('./imports/remove-or-retry'),
  () => import('./library/import-failure-sheet'),
];

const whenIdle = () =>
  new Promise<void>((resolve) => ('requestIdleCallback' in window ? requestIdleCallback(() => resolve()) : setTimeout(resolve, 200)));

const AGAIN_MS = 10_000;

/**
 * Fetches all files before they are imported. Many browsers never repeat a failed import until the page is reloaded, but a
 * plain request can be repeated. With a service worker, the files are cached already.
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
      // Repeats after gateway errors; a missing file stays missing.
      if (response.status < 500) return text;
    } catch {
      // no connection
    }
    await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
  }
}

/** Imports screens and sheets while the page is idle, so that they open at once, also without a network. */
export async function prefetchScreens(): Promise<void> {
  await bringFiles();
  const screens = allViews().filter(({ legacy }) => !legacy).map(({ screen }) => screen).filter((screen) => typeof screen === 'function');
  // Screens add openers while they are imported.
  for (const parts of [screens.map((screen) => () => prepare(screen)), PARTS, openable]) {
    for (const fetchPart of parts) {
      await whenIdle();
      await fetchAhead(fetchPart);
    }
  }
}
