import { join } from 'node:path';
import type { Page } from '@playwright/test';
import { carryOut } from '../local/service/agent';
import { silence } from '../local/service/silence';
import { builtOnce } from './built-once';
import { meeting } from './meeting';
import { serve, type Host } from './serve';
import { expect, test as base } from './site';

// A site of its own, whose files change under the open app as a deployment changes them.
const test = base.extend<{ host: Host; nextBuild: string }>({
  nextBuild: ({}, use, { project }) => builtOnce(join(project.outputDir, 'next-build'), async (outDir) => {
    // Another setting is enough to give the files other names.
    process.env.VITE_ANDROID_APP_ID = 'next';
    await (await import('vite')).build({ configLoader: 'bundle', logLevel: 'error', build: { outDir, emptyOutDir: true } });
    delete process.env.VITE_ANDROID_APP_ID;
  }).then(use),
  host: async ({ site: { service } }, use) => {
    const host = await serve(service);
    await use(host);
    host.close();
  },
  baseURL: async ({ host }, use) => use(host.origin),
});

test.use({ serviceWorkers: 'allow' });
// Whole builds are fetched, more than once.
test.describe.configure({ timeout: 120_000 });

const buildOf = (page: Page) => page.evaluate(() => document.querySelector<HTMLScriptElement>('script[src]')!.src);
/** By a timer of the page, which ends after those that were started before. */
const pass = (page: Page, ms: number) => page.evaluate((length) => new Promise((resolve) => setTimeout(resolve, length)), ms);
const isWaiting = (page: Page) => page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration('/odalen/'))!.waiting));
/** The new build is there, and the page, which looks every second whether it may begin anew, leaves it waiting. */
async function staysWaiting(page: Page): Promise<void> {
  await expect.poll(() => isWaiting(page)).toBe(true);
  await pass(page, 1100);
  expect(await isWaiting(page)).toBe(true);
}
const installed = (page: Page) => page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
/** What the app does by itself every hour. */
const look = (page: Page) =>
  page.evaluate(async () =>
    (await navigator.serviceWorker.getRegistration('/odalen/'))!.update().then(
      () => true,
      () => false,
    ),
  );

test('an open app moves to a new build by itself, with the network lost in between, and not while the user types', async ({
  page, person, host, nextBuild, context,
}) => {
  person.has({ title: '周会' });
  await person.open();
  await installed(page);
  const old = await buildOf(page);
  host.folder = nextBuild;
  host.down = true;
  await context.setOffline(true);
  await look(page);
  await page.reload();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  const words = page.getByLabel('搜索录音');
  await words.fill('周会');
  host.down = false;
  await context.setOffline(false);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  await words.fill('');
  await expect.poll(() => buildOf(page).catch(() => old), { timeout: 60_000 }).not.toBe(old);
  // Nothing of the old build is left that the new one could mix with.
  await page.locator('[data-proto-go="me"]').tap();
  await expect(page.getByText('录音设置')).toBeVisible();
});

test('a recording, a conversation and a choice of files are finished before the new build comes; another tab need not wait', async ({
  page, person, host, nextBuild, site, context,
}) => {
  await person.open();
  await installed(page);
  const old = await buildOf(page);
  await look(page);
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await installed(other);
  await look(other);
  const talk = await context.newPage();
  await talk.goto('/odalen/app/');
  await talk.evaluate(() => window.__kxNavigateTo('chat'));
  await talk.getByLabel('问点什么').fill('你好');
  await talk.getByRole('button', { name: '发送' }).tap();
  await expect(talk.locator('.kx-chat-asst[aria-busy=false]')).toBeVisible();
  await talk.locator('.kx-navback').tap();
  const choice = await context.newPage();
  await choice.goto('/odalen/app/');
  const picker = choice.waitForEvent('filechooser');
  await choice.getByRole('button', { name: '导入音频' }).tap();
  await picker;
  await page.bringToFront();
  await page.locator('.phone-recbtn').tap();
  await expect(page.locator('.phone-rectimer')).toHaveText('00:00:02');
  host.folder = nextBuild;
  await look(other);
  await expect.poll(() => buildOf(other).catch(() => old), { timeout: 60_000 }).not.toBe(old);
  // The new worker has let itself in; this tab still runs on the old files, those that it fetches late included.
  expect(await buildOf(page)).toBe(old);
  await page.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ duration_sec }) => duration_sec! >= 2)).toEqual([true]);
  await expect.poll(() => buildOf(page).catch(() => old), { timeout: 60_000 }).not.toBe(old);
  expect(await buildOf(talk)).toBe(old);
  expect(await buildOf(choice)).toBe(old);
  await choice.locator('#kx-import-audio-input').dispatchEvent('cancel', { bubbles: true });
  await expect.poll(() => buildOf(choice).catch(() => old), { timeout: 60_000 }).not.toBe(old);
});

test('a recording that is listened to at the list goes on; the new build comes once it is paused', async ({
  page, person, host, nextBuild, site,
}) => {
  const record = meeting(20, { id: 'a', title: '周会' });
  person.has({ ...record, metadata: { ...record.metadata, audio_path: 'audio' } });
  site.service.store.saveAudio('a', 'audio/wav', silence(600, 8000));
  await person.open();
  await installed(page);
  const old = await buildOf(page);
  const play = async (name: string) => {
    await page.locator('.phone-rec-list').getByText('周会', { exact: true }).tap();
    await page.getByRole('tab', { name: '转写' }).tap();
    await page.getByRole('button', { name, exact: true }).tap();
    // The key of the phone; the sound goes on.
    await page.evaluate(() => window.__kxNavigateTo('rec'));
  };
  await play('播放');
  host.folder = nextBuild;
  await look(page);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  await play('暂停');
  await expect.poll(() => buildOf(page).catch(() => old), { timeout: 60_000 }).not.toBe(old);
});

test('who lets a mail go and goes on still hears that it did not go out, before the new build comes', async ({
  page, person, host, nextBuild, site,
}) => {
  person.has({ id: 'a', title: '客户会', people: ['王总'] });
  carryOut(site.service.store.account(person.phone), { prompt: '起草邮件' });
  await person.open();
  await installed(page);
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const old = await buildOf(page);
  const letGo: (() => void)[] = [];
  await page.route('**/approve', (route) => new Promise<void>((resolve) => letGo.push(resolve)).then(() => route.abort()));
  await page.getByRole('button', { name: '确认发送' }).tap();
  await expect.poll(() => letGo.length).toBe(1);
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  host.folder = nextBuild;
  await look(page);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  letGo[0]!();
  const told = () => document.querySelector('#kx-toast.show')?.textContent!.startsWith('「客户会」操作失败') === true;
  await page.waitForFunction(told);
  // Long enough to be read.
  await pass(page, 1500);
  expect(await page.evaluate(told)).toBe(true);
  await expect.poll(() => buildOf(page).catch(() => old), { timeout: 60_000 }).not.toBe(old);
});

test('started in flight mode, the app shows its list, records, and sends once the network is back', async ({
  page, person, host, site, context,
}) => {
  person.has({ title: '上周的会' });
  await person.open();
  await installed(page);
  await expect(page.getByText('上周的会')).toBeVisible();
  // Whoever tidies up the phone the evening before can record all the same.
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await page.locator('[data-r="dataset"]').tap();
  for (const time of ['once', 'again']) {
    await page.evaluate((name) => caches.open(name), time);
    await page.getByRole('button', { name: '清理' }).tap();
    const held = () => page.evaluate(async (name) => !(await caches.has(name)) && Boolean(await caches.match('/odalen/app/')), time);
    await expect.poll(held).toBe(true);
  }
  host.down = true;
  await context.setOffline(true);
  // Nor does it matter that the network had gone by then.
  await page.evaluate(() => caches.open('offline'));
  await page.getByRole('button', { name: '清理' }).tap();
  await page.waitForFunction(async () => !(await caches.has('offline')));
  await page.close();
  const again = await context.newPage();
  await again.goto('/odalen/app/');
  await expect(again.getByText('上周的会')).toBeVisible();
  await again.locator('.phone-recbtn').tap();
  await expect(again.locator('.phone-rectimer')).toHaveText('00:00:03');
  await again.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  await expect.poll(() => again.evaluate(async () => (await window.__kxOfflineSummary()).items.length)).toBe(1);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  host.down = false;
  await context.setOffline(false);
  // By itself the app tries again after a minute.
  await again.evaluate(async () => window.__kxRetryOffline((await window.__kxOfflineSummary()).items[0]!.id));
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
});
