import type { Locator, Page } from '@playwright/test';

/** The controls of the recording view. */
export function control(page: Page, action: 'mark' | 'pause' | 'done'): Locator {
  return page.locator(`[data-proto-state="transcript"] [data-kx-rec-act="${action}"]`);
}

/** Starts a recording and waits until its clock shows so many seconds. */
export async function record(page: Page, seconds: number): Promise<void> {
  await page.locator('.phone-recbtn').tap();
  // Until then, the clock still shows the recording before.
  await page.waitForFunction(() => document.documentElement.classList.contains('is-recording'));
  await reach(page, seconds);
}

export async function reach(page: Page, seconds: number): Promise<void> {
  await page.waitForFunction((wanted) => Number(document.querySelector('.phone-rectimer')!.textContent!.slice(-2)) >= wanted, seconds);
}

/** Lets the recorder hear something for so long. Sound has a time of its own, which no clock of the page moves. */
export const hear = (page: Page, ms: number): Promise<void> => page.waitForTimeout(ms);

/** What the app does by itself a little after its start. */
export async function recover(page: Page): Promise<void> {
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  await page.evaluate(() => window.__kxAutoFinalizeRecoverable());
}

/** What waits for its upload. */
export const waiting = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items);

/** The list's rows of what the service doesn't have yet. */
export const rows = (page: Page) => page.locator('.kx-rl-task');
