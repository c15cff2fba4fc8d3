import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import type { Page } from '@playwright/test';
import { test } from '../e2e/site';
import { median, report } from './report';

const RUNS = 25;
const COPY = 'dist/odalen/static-copy.html';
test.afterAll(() => rmSync(COPY, { force: true }));

declare global {
  var rowsPaintedAt: number | undefined;
}

const VISIBLE_ROWS = 13;

/** Runs in the page: notes the end of the first frame with all visible rows. An earlier one may show the page without them. */
function watchRows(visible: number): void {
  requestAnimationFrame(() => {
    if (document.querySelectorAll('.phone-rec-list .kx-rl-row').length < visible) watchRows(visible);
    else setTimeout(() => (window.rowsPaintedAt = performance.now()));
  });
}

/** Time until the visible rows are painted, in ms. */
async function rowsPainted(page: Page, address: string): Promise<number> {
  // Leaves the previous page first, so that this isn't measured.
  await page.goto('/odalen/manifest.json');
  await page.goto(address, { waitUntil: 'commit' });
  return (await page.waitForFunction(() => window.rowsPaintedAt)).jsonValue() as Promise<number>;
}

test('cached rows are there before any answer, nearly as early as in a static page', async ({ page, person, site }) => {
  person.has(...Array.from({ length: 80 }, (_, index) => ({ title: `第 ${index} 次会议`, summary: '讨论了版本进度与发布安排。'.repeat(5) })));
  await person.open();
  await page.waitForFunction(() => localStorage.getItem('kx_list_cache_v1'));
  const markup = await page.evaluate(() => {
    document.querySelectorAll('script, link[rel=modulepreload]').forEach((element) => element.remove());
    return `<!doctype html>${document.documentElement.outerHTML}`;
  });
  // A file of the site, because routed pages aren't cached.
  writeFileSync(COPY, markup);
  site.service.faults.add({ path: '*', delayMs: 1000 });
  await page.addInitScript({ content: `${watchRows} watchRows(${VISIBLE_ROWS})` });

  const app: number[] = [];
  const copy: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    app.push(await rowsPainted(page, '/odalen/app/'));
    copy.push(await rowsPainted(page, '/odalen/static-copy.html'));
  }
  // By neighbouring runs, because the speed of the machine changes. The fastest runs alone depend on chance: whether the rows still
  // reach the browser's first frame.
  report('start against a static page', median(app.map((time, run) => time / copy[run]!)), 1.7);
  const ours = median(app);
  console.log(`\nrows painted after ${ours.toFixed(1)} ms, in a static copy after ${median(copy).toFixed(1)} ms`);
  report('rows painted, with a service that answers after 1000 ms', ours, 999, ' ms');
});

test('the first screen is small', () => {
  const page = readFileSync('dist/odalen/app/index.html', 'utf8');
  // Styles are part of the page.
  const scripts = readdirSync('dist/odalen/assets').filter((file) => file.endsWith('.js') && page.includes(file));
  const bytes = scripts.reduce((sum, file) => sum + gzipSync(readFileSync(`dist/odalen/assets/${file}`)).length, gzipSync(page).length);
  report('page, script and styles before anything lazy, gzipped', bytes / 1024, 71, ' KB');
});
