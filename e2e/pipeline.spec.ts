import type { Page } from '@playwright/test';
import { expect, test } from './site';

/** Uploads a recording as the recorder does, without a microphone, and hands it over. */
function upload(page: Page, title: string): Promise<string> {
  return page.evaluate(async (name) => {
    const form = new FormData();
    form.append('audio', new Blob(['sound']), 'rec.webm');
    form.append('client_ref', name);
    form.append('title', name);
    form.append('duration_sec', '60');
    const { data } = await (await fetch('/api/v1/kestrix/records', { method: 'POST', body: form })).json();
    window.__kxPending.enqueue(data);
    return data.id as string;
  }, title);
}

/** Stores recordings whose upload failed, ready to be sent. */
async function storeOffline(page: Page, count: number): Promise<void> {
  await page.evaluate(async (many) => {
    for (let index = 0; index < many; index++) {
      const payload = { blob: new Blob([`sound ${index}`]), title: '本机录音', duration_sec: 5, audioExt: 'webm', client_ref: `ref-${index}`, dft: '', language: 'zh' };
      await window.__kxEnqueueOffline('web', payload, 'Failed to fetch');
    }
  }, count);
}

const states = (page: Page) => page.evaluate(() => window.__kxPending.rows().map(({ state }) => state));
const waiting = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length);

test('a recording is followed over a restart until its minutes are there', async ({ page, person }) => {
  await person.open();
  await upload(page, '周会');
  expect(await states(page)).toEqual(['transcribing']);
  await page.reload();
  expect(await page.evaluate(() => window.__kxPending.rows().length)).toBe(1);
  await expect.poll(() => states(page), { timeout: 10_000 }).toEqual([]);
  expect(await page.evaluate(() => localStorage.getItem('kx_pending_v1'))).toBe('[]');
});

test('fifty recordings of a day offline are sent once each, below the limit of the service', async ({ page, person, site }) => {
  await person.open();
  await storeOffline(page, 50);
  await page.clock.install();
  site.service.rateLimit.perMinute = 200;
  const before = site.service.log.length;
  await page.clock.fastForward(40_000);
  await page.evaluate(() => window.__kxScanOffline());
  await expect.poll(() => waiting(page), { timeout: 20_000 }).toBe(0);
  const calls = site.service.log.slice(before);
  console.info(`50 recordings took ${calls.length} requests`);
  expect(calls.filter(({ status }) => status === 429)).toEqual([]);
  expect(site.service.shownRecords(person.phone)).toHaveLength(50);
});
