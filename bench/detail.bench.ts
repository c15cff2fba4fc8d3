import type { Page } from '@playwright/test';
import { expect, test } from '../e2e/site';
import { meeting } from '../e2e/meeting';
import { report } from './report';

const RUNS = 7;
/** Other work on the machine only ever adds time: the fastest run tells what the page itself costs. */
const fastest = (times: number[]) => Math.min(...times);
const SENTENCES = 6000;

/** From a tap until the frame in which `selector` stands has been painted, in ms. */
async function tapToPaint(page: Page, tapped: string, selector: string): Promise<number> {
  const painted = page.evaluate((awaited) => new Promise<number>((resolve) => {
    document.addEventListener('click', ({ timeStamp }) => {
      const look = () => {
        if (!document.querySelector(awaited)) return void requestAnimationFrame(look);
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
      };
      look();
    }, { capture: true, once: true });
  }), selector);
  await page.locator(tapped).first().tap();
  return painted;
}

test('a four-hour meeting opens at once, is searched while typing and follows the sound', async ({ page, person }) => {
  person.has({ ...meeting(SENTENCES), id: 'long' });
  await person.open();
  const row = '.phone-rec-list [data-id], .phone-rec-list .record-row';
  await page.locator(row).first().waitFor();
  await page.waitForTimeout(1000);

  const minutes: number[] = [];
  const words: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    minutes.push(await tapToPaint(page, row, '.phone-view.active .kx-zdt-c'));
    words.push(await tapToPaint(page, '.kx-zdt-tabs button:nth-child(2)', `[data-i="${SENTENCES - 1}"]`));
    await page.reload();
    await page.locator(row).first().waitFor();
    await page.waitForTimeout(1000);
  }
  report('minutes of a four-hour meeting, from the tap on its row', fastest(minutes), 300, ' ms');
  report('its 6,000 sentences, from the tap on their tab', fastest(words), 300, ' ms');

  await page.locator(row).first().tap();
  await page.getByRole('tab', { name: '转写' }).tap();
  const searches = await page.evaluate(() => ['预', '预算', '我们', '预', '预算'].map((words) => {
    const input = document.querySelector<HTMLInputElement>('[data-zdt-search]')!;
    const started = performance.now();
    input.value = words;
    input.dispatchEvent(new Event('input', { bubbles: true }));
    document.body.getBoundingClientRect();
    return performance.now() - started;
  }));
  await expect(page.getByText('1000条')).toBeVisible();
  report('a search in them, for each letter typed', fastest(searches), 100, ' ms');
});
