import type { Page } from '@playwright/test';
import { expect, test } from './site';
import { installUnreliableRecorder } from './unreliable-recorder';

const RECORDINGS = 4;

/** The page gives its disk up after five seconds. */
const STEP = 4;

/** The page's clock runs, and its disk, which has a time of its own, keeps up. */
async function later(page: Page, seconds: number): Promise<void> {
  for (let left = seconds; left > 0; left -= STEP) {
    await page.clock.runFor(Math.min(STEP, left) * 1000);
    await page.evaluate(() => window.__kxOfflineSummary());
  }
}

/** What hasn't arrived, or has more than once. Less than a second is no recording. */
const amiss = (page: Page) =>
  page.evaluate(() => Object.entries(window.unreliable.sessions).filter(([, { seconds, keys }]) => seconds >= 1 && keys.length !== 1));

for (const seed of [1, 2]) {
  test(`whatever a recorder answers, each recording arrives once or has a row that sends it (${seed})`, async ({ page, person }) => {
    test.setTimeout(120_000);
    await page.clock.install();
    await person.openInShell();
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.evaluate(installUnreliableRecorder, seed);
    let state = seed * 104_729;
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
    const isRecording = () => page.evaluate(() => window.__kx_app.recording);
    for (let recording = 0; recording < RECORDINGS; recording++) {
      await page.evaluate(() => void window.__kx_app._startRecord());
      for (let waited = 0; waited < 400 && !(await isRecording()); waited += 10) await later(page, 10);
      if (!(await isRecording())) continue;
      for (let step = 2 + random(6); step > 0; step--) {
        await later(page, 1 + random(9));
        if (random(3) === 0) await page.evaluate(() => window.unreliable.surprise());
        else if (random(2) === 0) await page.evaluate(() => window.__recActionHandler('pause'));
      }
      await page.evaluate(() => void window.__kx_app._stopRecord());
      await later(page, random(120));
    }
    await page.evaluate(() => window.unreliable.behave());
    await later(page, 300);
    for (let round = 0; round < 5 && (await amiss(page)).length > 0; round++) {
      // The card about what the shell still records has another name for it.
      const retry = page.locator('.kx-rl-task').getByRole('button', { name: '重试' }).or(page.getByRole('button', { name: '继续录音' }));
      await retry.evaluateAll((buttons) => buttons.forEach((button) => (button as HTMLElement).click()));
      await later(page, 200);
    }
    expect(await amiss(page)).toEqual([]);
  });
}
