import type { Page, Request } from '@playwright/test';

// Waits without a number of milliseconds, which would be too short on a busy machine and too long on others.

/**
 * Waits until the page has processed the replies and events that have reached it. Call it before checking that something has
 * not happened.
 */
export function settle(page: Page): Promise<void> {
  return page.evaluate(async () => {
    for (let turn = 0; turn < 5; turn++) {
      // The service receives earlier requests of the page before this one.
      await fetch('/odalen/manifest.json', { cache: 'no-store' }).catch(() => undefined);
      await indexedDB.databases();
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });
}

/** Waits until the page has drawn this number of frames. */
export function frames(page: Page, count: number): Promise<void> {
  return page.evaluate(async (wanted) => {
    for (let frame = 0; frame < wanted; frame++) await new Promise((resolve) => requestAnimationFrame(resolve));
  }, count);
}

/** Resolves when a request to a matching address has been answered or has failed. Call it before the request is made. */
export function answerTo(page: Page, address: RegExp): Promise<unknown> {
  const isIt = (request: Request) => address.test(decodeURI(request.url()));
  return Promise.race([page.waitForEvent('requestfinished', isIt), page.waitForEvent('requestfailed', isIt)]);
}

/** The returned function waits until all requests of the page have been answered. */
export function watchRequests(page: Page): () => Promise<void> {
  const open = new Set<Request>();
  page.on('request', (request) => open.add(request));
  page.on('requestfinished', (request) => open.delete(request));
  page.on('requestfailed', (request) => open.delete(request));
  return async () => {
    for (let quiet = 0; quiet < 3; quiet = open.size ? 0 : quiet + 1) await frames(page, 2);
  };
}

/** Holds something back until the test opens it, for example a reply, with `until: gate.opened` in a fault of the service. */
export function gate(): { open(): void; opened: Promise<void> } {
  let open!: () => void;
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { open, opened };
}
