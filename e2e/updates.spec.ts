import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import { carryOut } from '../local/service/agent';
import { silence } from '../local/service/silence';
import { builtOnce } from './built-once';
import { meeting } from './meeting';
import { serve, type Host } from './serve';
import { expect, test as base } from './site';

// Each test has its own web server, whose files it replaces as a deployment does.
const test = base.extend<{ host: Host; nextBuild: string }>({
  nextBuild: ({}, use, { project }) => builtOnce(join(project.outputDir, 'next-build'), async (outDir) => {
    // A changed setting gives the files other names.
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
// The service worker fetches whole builds, more than once.
test.describe.configure({ timeout: 120_000 });

const buildOf = (page: Page) => page.evaluate(() => document.querySelector<HTMLScriptElement>('script[src]')!.src);
const isWaiting = (page: Page) => page.evaluate(async () => Boolean((await navigator.serviceWorker.getRegistration('/odalen/'))!.waiting));
/** The new build has been fetched, and the page, which checks every second whether it may install it, doesn't. */
async function staysWaiting(page: Page): Promise<void> {
  await expect.poll(() => isWaiting(page)).toBe(true);
  // The page's own timers keep their order on a busy machine too: the check, which is due earlier, has run when this one ends.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1100)));
  expect(await isWaiting(page)).toBe(true);
}
const installed = (page: Page) => page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated');
/** Looks for a new build until it is found: the first look may join one of the page's, which has read the old worker. */
const find = (page: Page) => page.evaluate(async () => {
  const registration = (await navigator.serviceWorker.getRegistration('/odalen/'))!;
  do await registration.update();
  while (!registration.installing && !registration.waiting);
});

/** Waits until the page runs the new build. */
async function renewed(page: Page, old: string): Promise<void> {
  const isNew = (timeout: number) => expect.poll(() => buildOf(page).catch(() => old), { timeout }).not.toBe(old);
  await isNew(10_000).catch(async () => {
    // An old worker that answers a request while it is to be replaced goes on until it is idle. With a debugger attached, as here,
    // Chromium lets it go on for five minutes. If the app hasn't told the new worker to take over, stopping the old one changes nothing.
    const devtools = await page.context().newCDPSession(page);
    devtools.once('ServiceWorker.workerVersionUpdated', ({ versions }) => {
      const [active, waiting] = ['activated', 'installed'].map((status) => versions.find((version) => version.status === status));
      if (active && waiting) void devtools.send('ServiceWorker.stopWorker', { versionId: active.versionId });
    });
    await devtools.send('ServiceWorker.enable');
    await isNew(60_000);
  });
}

test('an open page installs a new build by itself, even after a time offline, but not while a field contains text', async ({
  page, person, host, nextBuild, context,
}) => {
  person.has({ title: '周会' });
  await person.open();
  await installed(page);
  const old = await buildOf(page);
  host.folder = nextBuild;
  host.down = true;
  await context.setOffline(true);
  // The page looks for a new build, which fails.
  await page.reload();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  const field = page.getByLabel('搜索录音');
  await field.fill('周会');
  // A new build that comes before the page looks for one would count as postponed earlier.
  await page.waitForFunction(() => window.__kxOtaRunCheck);
  host.down = false;
  await context.setOffline(false);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  await field.fill('');
  await renewed(page, old);
  // A screen that is fetched now comes from the new build too.
  await page.locator('[data-proto-go="me"]').tap();
  await expect(page.getByText('录音设置')).toBeVisible();
});

test('a recording, a chat and an open file dialog delay a new build in their own tabs, but not in others', async ({
  page, person, host, nextBuild, site, context,
}) => {
  await person.open();
  await installed(page);
  const old = await buildOf(page);
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await installed(other);
  const chat = await context.newPage();
  await chat.goto('/odalen/app/');
  await chat.evaluate(() => window.__kxNavigateTo('chat'));
  await chat.getByLabel('问点什么').fill('你好');
  await chat.getByRole('button', { name: '发送' }).tap();
  await expect(chat.locator('.kx-chat-asst[aria-busy=false]')).toBeVisible();
  await chat.locator('.kx-navback').tap();
  const fileDialog = await context.newPage();
  await fileDialog.goto('/odalen/app/');
  const picker = fileDialog.waitForEvent('filechooser');
  await fileDialog.getByRole('button', { name: '导入音频' }).tap();
  await picker;
  await page.bringToFront();
  await page.locator('.phone-recbtn').tap();
  await expect(page.locator('.phone-rectimer')).toHaveText(/:0[2-9]$/);
  host.folder = nextBuild;
  await find(other);
  await renewed(other, old);
  // The new worker controls this tab too, but the tab still runs the old build.
  expect(await buildOf(page)).toBe(old);
  await page.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ duration_sec }) => duration_sec! >= 2)).toEqual([true]);
  await renewed(page, old);
  expect(await buildOf(chat)).toBe(old);
  expect(await buildOf(fileDialog)).toBe(old);
  await fileDialog.locator('#kx-import-audio-input').dispatchEvent('cancel', { bubbles: true });
  await renewed(fileDialog, old);
});

test('a new build waits while a recording is played, also on the list, and comes once it is paused', async ({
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
    // As by the phone's back key: the sound goes on.
    await page.evaluate(() => window.__kxNavigateTo('rec'));
  };
  await play('播放');
  host.folder = nextBuild;
  await find(page);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  await play('暂停');
  await renewed(page, old);
});

test('if sending a mail fails after the user has left its view, the message is shown before a new build comes', async ({
  page, person, host, nextBuild, site,
}) => {
  person.has({ id: 'a', title: '客户会', people: ['王总'] });
  carryOut(site.service.store.account(person.phone), { prompt: '起草邮件' });
  await person.open();
  await installed(page);
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const old = await buildOf(page);
  const endCall: (() => void)[] = [];
  await page.route('**/approve', (route) => new Promise<void>((resolve) => endCall.push(resolve)).then(() => route.abort()));
  await page.getByRole('button', { name: '确认发送' }).tap();
  await expect.poll(() => endCall.length).toBe(1);
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  host.folder = nextBuild;
  await find(page);
  await staysWaiting(page);
  expect(await buildOf(page)).toBe(old);
  /** The messages that are shown until the last one leaves. */
  const messages = page.evaluate(() => new Promise<string[]>((resolve) => {
    const toast = document.querySelector('#kx-toast')!;
    const texts = new Set<string>();
    new MutationObserver(() => {
      if (toast.matches('.show')) texts.add(toast.textContent!);
      else if (texts.size > 0) resolve([...texts]);
    }).observe(toast, { attributes: true, childList: true });
  }));
  // The message takes more than a minute: without a reply, the page first looks whether the mail has gone out all the same.
  endCall[0]!();
  // Neither a reload nor the message about the new build has cut it short.
  expect(await messages).toEqual([expect.stringMatching(/^「客户会」操作失败/)]);
  await renewed(page, old);
});

/** Writes a site of these files alone. */
function siteOf(folder: string, files: { [path: string]: string }): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}
const built = (path: string) => readFileSync(join('dist', path), 'utf8');

test('the app opens by itself after the worker of an earlier version has stored an error in place of its script', async ({
  page, person, host,
}, info) => {
  host.folder = siteOf(info.outputPath('earlier'), {
    'odalen/app/index.html': '<script>navigator.serviceWorker.register("/odalen/sw.js", { scope: "/odalen/" })</script>',
    'odalen/sw.js': `
      addEventListener('activate', (event) => event.waitUntil(clients.claim()));
      async function answer(request) {
        const held = await caches.match(request);
        if (held) return held;
        const reply = await fetch(request);
        await (await caches.open('earlier')).put(request, reply.clone());
        return reply;
      }
      addEventListener('fetch', (event) => event.request.url.includes('/assets/') && event.respondWith(answer(event.request)));
    `,
  });
  await person.open();
  await installed(page);
  // During the release, the page comes before its script.
  const release = { 'odalen/app/index.html': built('odalen/app/index.html'), 'odalen/sw.js': built('odalen/sw.js') };
  host.folder = siteOf(info.outputPath('release'), release);
  const missing = page.waitForResponse((response) => response.url().includes('/assets/app-') && response.status() === 404);
  await page.goto('/odalen/app/');
  await missing;
  host.folder = 'dist';
  await expect(page.getByText('还没有录音')).toBeVisible({ timeout: 60_000 });
});

test('after an update of the worker alone has failed, the app still opens offline', async ({ page, person, host, context }, info) => {
  person.has({ title: '周会' });
  await person.open();
  await installed(page);
  await expect(page.getByText('周会')).toBeVisible();
  host.folder = siteOf(info.outputPath('worker'), { 'odalen/sw.js': `${built('odalen/sw.js')}// changed` });
  await find(page);
  await page.waitForFunction(async () => {
    const { installing, waiting } = (await navigator.serviceWorker.getRegistration('/odalen/'))!;
    return !installing && !waiting;
  });
  host.down = true;
  await context.setOffline(true);
  await page.reload();
  await expect(page.getByText('周会')).toBeVisible();
});

test('the app opens from the network when the browser can’t read its caches', async ({ page, person, context }) => {
  await person.open();
  await installed(page);
  await context.serviceWorkers()[0]!.evaluate(() => {
    CacheStorage.prototype.match = () => Promise.reject(new DOMException('Unexpected internal error.', 'UnknownError'));
  });
  await page.reload();
  await expect(page.getByText('还没有录音')).toBeVisible();
});

test('started offline, the app shows its list and records, and uploads the recording once the network is back', async ({
  page, person, host, site, context,
}) => {
  person.has({ title: '上周的会' });
  await person.open();
  await installed(page);
  await expect(page.getByText('上周的会')).toBeVisible();
  // Clearing the cache keeps the app's own files, which an offline start needs.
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
  // Clearing it offline keeps them too.
  await page.evaluate(() => caches.open('offline'));
  await page.getByRole('button', { name: '清理' }).tap();
  await page.waitForFunction(async () => !(await caches.has('offline')));
  await page.close();
  const again = await context.newPage();
  await again.goto('/odalen/app/');
  await expect(again.getByText('上周的会')).toBeVisible();
  await again.locator('.phone-recbtn').tap();
  await expect(again.locator('.phone-rectimer')).toHaveText(/:0[3-9]$/);
  await again.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  const waiting = () => again.evaluate(async () => (await window.__kxOfflineSummary()).items.map(({ id }) => id));
  await expect.poll(waiting).toHaveLength(1);
  const [id] = await waiting();
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  host.down = false;
  await context.setOffline(false);
  // By itself, the app would repeat the upload after a minute.
  await again.evaluate((recording) => window.__kxRetryOffline(recording!), id);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
});
