/*
 * Measures how fast a recording of 6,000 sentences opens, shows its transcript, answers a search
 * and follows playback. Each run visits another recording, times the bare reply, then opens the
 * long one and its transcript tab twice: first until sentence 0 stands, then until the last one
 * does. `tapToPaint` does the timing inside the page, and `fastest` reduces the runs to one figure
 * for `report`. Search and playback come afterwards, on the recording opened once more.
 */
import type { Locator, Page } from '@playwright/test';
import { expect, test } from '../e2e/site';
import { silence } from '../local/service/silence';
import { meeting } from '../e2e/meeting';
import { fastest, report } from './report';

const RUNS = 9;
const SENTENCES = 6000;

/** Time from a tap until `selector` has been painted, in ms. */
async function tapToPaint(page: Page, tapped: Locator, selector: string): Promise<number> {
  // Not awaited here: the click listener has to be in place before the tap, and the promise
  // settles only after it.
  const painted = page.evaluate((awaited) => new Promise<number>((resolve) => {
    document.addEventListener('click', ({ timeStamp }) => {
      const look = () => {
        if (!document.querySelector(awaited)) return void requestAnimationFrame(look);
        // A timeout set within an animation frame runs after that frame has been drawn, so
        // painting is included. `timeStamp` and `performance.now()` count from the same origin.
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
      };
      look();
    }, { capture: true, once: true });
  }), selector);
  await tapped.tap();
  return painted;
}

test('a four-hour meeting opens at once, is searched while typing and follows the sound', async ({ page, person, site }) => {
  const long = meeting(SENTENCES, { id: 'long', title: '长会' });
  person.has({ ...long, metadata: { ...long.metadata, audio_path: 'audio' } }, { title: '短会', summary: '很短。' });
  site.service.store.saveAudio('long', 'audio/wav', silence(long.duration_sec!, 3000));
  await person.open();
  const row = (title: string) => page.locator('.phone-rec-list').getByText(title, { exact: true });
  const back = page.locator('.kx-zdt-dh .bk');

  /** Time for the reply alone, because the service runs on the same machine. */
  const read = () => page.evaluate(async () => {
    const started = performance.now();
    await (await fetch('/api/v1/kestrix/records/long')).json();
    return performance.now() - started;
  });

  const answers: number[] = [];
  const minutes: number[] = [];
  const words: number[] = [];
  const allWords: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    // Opens another recording first: the last one is cached.
    await row('短会').tap();
    await back.tap();
    answers.push(await read());
    minutes.push(await tapToPaint(page, row('长会'), '.phone-view.active .z-nli'));
    words.push(await tapToPaint(page, page.getByRole('tab', { name: '转写' }), '[data-i="0"]'));
    await page.getByRole('tab', { name: '纪要' }).tap();
    allWords.push(await tapToPaint(page, page.getByRole('tab', { name: '转写' }), `[data-i="${SENTENCES - 1}"]`));
    await back.tap();
  }
  // With 70 ms to the minutes and 30 ms for the bare answer, 40 ms are reported.
  report('minutes of a four-hour meeting after a tap, beyond the bare answer', fastest(minutes) - fastest(answers), 50, ' ms');
  report('its words, from the tap on their tab', fastest(words), 150, ' ms');
  report('until all 6,000 sentences stand', fastest(allWords), 500, ' ms');

  await row('长会').tap();
  await page.getByRole('tab', { name: '转写' }).tap();
  // Each word differs from the one before, so every event brings a changed value.
  const searches = await page.evaluate(() => ['预', '预算', '我们', '预', '预算'].map((words) => {
    const input = document.querySelector<HTMLInputElement>('[data-zdt-search]')!;
    const started = performance.now();
    input.value = words;
    input.dispatchEvent(new Event('input', { bubbles: true }));
    // Forces style and layout now; otherwise their cost would fall after the measurement.
    document.body.getBoundingClientRect();
    return performance.now() - started;
  }));
  await expect(page.getByText('1000条')).toBeVisible();
  report('a search in them, for each letter typed', fastest(searches), 100, ' ms');

  await page.locator('[data-zdt-search-clear]').tap();
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await page.getByRole('slider', { name: '播放进度' }).fill('12000');
  // Sentences 5000 to 5009 match. Four hours over 6,000 sentences are 2.4 s each, which puts
  // second 12,000 near sentence 5,000.
  await expect(page.locator('[aria-current]')).toHaveAttribute('data-i', /^500\d$/);
  await expect(page.locator('[aria-current]')).toBeInViewport();
});
