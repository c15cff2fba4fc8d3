import type { Page } from '@playwright/test';

/** Changes the time of day that the page reads. Its timers aren't affected. */
export function moveClock(page: Page, byMs: number): Promise<void> {
  return page.evaluate((ms) => {
    const now = Date.now;
    Date.now = () => now() + ms;
  }, byMs);
}

/** Skips the pause after a failed upload and uploads the due recordings. Returns the counts of the scan that did so. */
export function scanLater(page: Page) {
  return page.evaluate(async () => {
    const now = Date.now;
    Date.now = () => now() + 40_000;
    const since = Date.now();
    const trigger = `test ${since}`;
    for (;;) {
      const last = window.__kxOfflineScanStats?.();
      // A scan of the page's own has found the recordings due first.
      if (last && last.claimed > 0 && last.finishedAt >= since) return last;
      const stats = await window.__kxScanOffline(trigger);
      // During another scan, this is the result of an earlier one.
      if (stats?.trigger === trigger) return stats;
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });
}
