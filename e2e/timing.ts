import type { Page, Request } from '@playwright/test';

// What tests wait for in place of a number of milliseconds, which is too short on a busy machine and too long on others.

/**
 * Lets the page deal with what has reached it: answers, events, and what follows from them. To be called before a look at
 * what must not have happened.
 */
export function settle(page: Page): Promise<void> {
  return page.evaluate(async () => {
    for (let turn = 0; turn < 5; turn++) {
      // The service takes in first what the page has sent before.
      await fetch('/odalen/manifest.json', { cache: 'no-store' }).catch(() => undefined);
      await indexedDB.databases();
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });
}

/** Lets the page draw so many frames. */
export function frames(page: Page, count: number): Promise<void> {
  return page.evaluate(async (wanted) => {
    for (let frame = 0; frame < wanted; frame++) await new Promise((resolve) => requestAnimationFrame(resolve));
  }, count);
}

/** Resolves when a request to such an address has had its answer, or has failed. To be called before the request is made. */
export function answerTo(page: Page, address: RegExp): Promise<unknown> {
  const isIt = (request: Request) => address.test(decodeURI(request.url()));
  return Promise.race([page.waitForEvent('requestfinished', isIt), page.waitForEvent('requestfailed', isIt)]);
}

/** Gives a way to wait until the service has answered all that the page asks. */
export function watchRequests(page: Page): () => Promise<void> {
  const open = new Set<Request>();
  page.on('request', (request) => open.add(request));
  page.on('requestfinished', (request) => open.delete(request));
  page.on('requestfailed', (request) => open.delete(request));
  return async () => {
    for (let quiet = 0; quiet < 3; quiet = open.size ? 0 : quiet + 1) await frames(page, 2);
  };
}

/** Something that others wait for, such as a fault of the service, until the test opens it. */
export function gate(): { open(): void; opened: Promise<void> } {
  let open!: () => void;
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { open, opened };
}
