import type { Locator, Page } from '@playwright/test';

/** The controls of the recording view. */
export function control(page: Page, action: 'mark' | 'pause' | 'done'): Locator {
  return page.locator(`[data-proto-state="transcript"] [data-kx-rec-act="${action}"]`);
}

/** Starts a recording, and waits until its clock shows so many seconds. */
export async function record(page: Page, seconds: number): Promise<void> {
  await page.locator('.phone-recbtn').tap();
  // Until then, the clock still shows the length of the last recording.
  await page.waitForFunction(() => document.documentElement.classList.contains('is-recording'));
  await reach(page, seconds);
}

/** Waits until the recording's clock shows so many seconds. */
export async function reach(page: Page, seconds: number): Promise<void> {
  await page.waitForFunction((wanted) => Number(document.querySelector('.phone-rectimer')!.textContent!.slice(-2)) >= wanted, seconds);
}

/** Lets the recorder record for so long. Sound takes real time: the page's clock, which tests can move, doesn't change it. */
export const hear = (page: Page, ms: number): Promise<void> => page.waitForTimeout(ms);

/** Finishes interrupted recordings now, which the app otherwise does a little after its start. */
export async function recover(page: Page): Promise<void> {
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  await page.evaluate(() => window.__kxAutoFinalizeRecoverable());
}

/** The recordings in the upload queue. */
export const waiting = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items);

/** The list's rows for recordings that the service doesn't have yet. */
export const rows = (page: Page) => page.locator('.kx-rl-task');
