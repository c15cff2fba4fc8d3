import { readdirSync, readFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import type { Page } from '@playwright/test';
import { test } from '../e2e/site';
import { median, report } from './report';

const RUNS = 9;

/** When the last row of the list was painted, in ms since the navigation. */
async function rowsPainted(page: Page, address: string): Promise<number> {
  await page.goto(address, { waitUntil: 'commit' });
  return page.evaluate(() => new Promise<number>((resolve) => {
    const look = () => {
      if (document.querySelectorAll('.phone-rec-list .kx-rl-row').length < 80) return void requestAnimationFrame(look);
      // The frame after next has certainly been painted with the rows in it.
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now())));
    };
    look();
  }));
}

test('cached rows are there before any answer, nearly as early as in a static page', async ({ page, person, site }) => {
  person.has(...Array.from({ length: 80 }, (_, index) => ({ title: `第 ${index} 次会议`, summary: '讨论了版本进度与发布安排。'.repeat(5) })));
  await person.open();
  await page.waitForFunction(() => localStorage.getItem('kx_list_cache_v1'));
  const markup = await page.evaluate(() => {
    document.querySelectorAll('script, link[rel=modulepreload]').forEach((element) => element.remove());
    return `<!doctype html>${document.documentElement.outerHTML}`;
  });
  await page.route('**/static-copy', (route) => route.fulfill({ contentType: 'text/html', body: markup }));
  site.service.faults.add({ path: '*', delayMs: 1000 });

  const app: number[] = [];
  const copy: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    app.push(await rowsPainted(page, '/odalen/app/'));
    copy.push(await rowsPainted(page, '/odalen/static-copy'));
  }
  // Each start is compared with the copy opened right after it: other work on the machine slows both.
  report('start against a static page', median(app.map((ms, run) => ms / copy[run]!)), 1.15);
  console.log(`\nrows painted after ${median(app).toFixed(0)} ms, in a static copy after ${median(copy).toFixed(0)} ms`);
  report('rows painted, with a service that answers after 1000 ms', median(app), 999, ' ms');
});

test('the first screen is small', () => {
  const page = readFileSync('dist/odalen/app/index.html', 'utf8');
  // The styles come with the page itself.
  const scripts = readdirSync('dist/odalen/assets').filter((file) => file.endsWith('.js') && page.includes(file));
  const bytes = scripts.reduce((sum, file) => sum + gzipSync(readFileSync(`dist/odalen/assets/${file}`)).length, gzipSync(page).length);
  report('page, script and styles before anything lazy, gzipped', bytes / 1024, 70, ' KB');
});
