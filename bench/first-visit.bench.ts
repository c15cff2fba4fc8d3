/*
 * Measures how long a first visit takes until the record button reacts, on an emulated phone with
 * a slow network and processor. Each run has its own browser context, in which a script taps the
 * button again and again from the start of the page. The median of five runs is held against the
 * limit; the time until the transcript screen is active is only printed.
 */
import { test } from '../e2e/site';
import { median, report } from './report';

const RUNS = 5;

declare global {
  interface Window {
    __answeredAfter?: number;
  }
}

test('on a slow phone, the record button of a first visit soon answers', async ({ browser, person, baseURL }) => {
  const answered: number[] = [];
  const recording: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    // Nothing is cached.
    const context = await browser.newContext({
      baseURL,
      permissions: ['microphone'],
      hasTouch: true,
      isMobile: true,
      viewport: { width: 390, height: 844 },
    });
    const page = await context.newPage();
    await person.signInOn(page);
    await page.addInitScript(() => {
      const tapping = setInterval(() => {
        const button = document.querySelector<HTMLElement>('.phone-recbtn');
        // The button counts only after it has been painted.
        if (!button || performance.getEntriesByName('first-paint').length === 0) return;
        button.click();
        // A click that came too early leaves the button without `aria-busy`, so the interval tries
        // again 20 ms later.
        if (button.ariaBusy !== 'true') return;
        window.__answeredAfter = performance.now();
        clearInterval(tapping);
      }, 20);
    });
    const phone = await context.newCDPSession(page);
    await phone.send('Network.enable');
    // Throughput is in bytes per second: 200,000 are 1.6 Mbit/s. Both limits must be set before
    // the page is requested.
    await phone.send('Network.emulateNetworkConditions', {
      offline: false,
      latency: 150,
      downloadThroughput: 200_000,
      uploadThroughput: 200_000,
    });
    await phone.send('Emulation.setCPUThrottlingRate', { rate: 4 });
    await page.goto('/odalen/app/', { waitUntil: 'commit' });
    await page.waitForSelector('[data-proto-state="transcript"].active', { state: 'attached', timeout: 60_000 });
    recording.push(await page.evaluate(() => performance.now()));
    answered.push(await page.evaluate(() => window.__answeredAfter!));
    await context.close();
  }
  report('record button answers, first visit on a slow phone', median(answered), 1000, ' ms');
  console.log(`\nrecording after ${median(recording).toFixed(0)} ms`);
});
