import type { Page } from '@playwright/test';
import { frames } from './timing';

/** Only what the page reads from its clock; timers go on as they are. */
export function moveClock(page: Page, byMs: number): Promise<void> {
  return page.evaluate((ms) => {
    const now = Date.now;
    Date.now = () => now() + ms;
  }, byMs);
}

/** Lets the pause after a failure pass, then sends what is due. */
export async function scanLater(page: Page) {
  await moveClock(page, 40_000);
  const trigger = `test ${Date.now()}`;
  for (;;) {
    const stats = await page.evaluate((name) => window.__kxScanOffline(name), trigger);
    // The page's own scan may run just now; then only the one before is told of.
    if (stats?.trigger === trigger) return stats;
    await frames(page, 3);
  }
}
