/*
 * Makes single scripts of the app unloadable and checks that recordings still work and that the
 * user isn't bothered without need. Except for the Firefox test, each test blocks a script with
 * lose, does what makes the page import it, and calls the returned function before it looks at the
 * result. Checked any earlier, the absence of the offer would prove nothing.
 */
import type { Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { control, record } from './recorder';
import { expect, test } from './site';
import { soundsOf } from './sound';
import { settle } from './timing';

/** Lets the import of this file fail. The returned function waits until the page has dealt with that. */
async function lose(page: Page, file: RegExp, times?: number): Promise<() => Promise<void>> {
  await page.route(file, (route) => route.abort(), { times });
  const lost = page.waitForEvent('requestfailed', (request) => file.test(request.url()));
  // Returned as a function, since an async function that returned the promise itself would make
  // the caller wait for a failure it has yet to cause.
  return async () => {
    await lost;
    await settle(page);
  };
}

test('a recording has live text, even if the code of the captions fails to load at its beginning', async ({ page, person }) => {
  // Only the first request fails, so the later try gets the code.
  const lost = await lose(page, /assets\/session-.*js/, 1);
  await page.clock.install();
  await person.open();
  await record(page, 1);
  await lost();
  // The time until the next try.
  await page.clock.runFor(5000);
  await expect(page.locator('#kxStreamText')).toContainText('这是本地服务的示例转写');
  await control(page, 'done').tap();
});

test('a recording made in Firefox is sent without its index, if the code for that never comes', async ({ page, person, site }) => {
  await page.addInitScript(() => Object.defineProperty(navigator, 'userAgent', { value: 'Firefox/153.0' }));
  const asked = page.waitForRequest(/assets\/seekable-webm-.*js/);
  // The request is neither answered nor refused, so the import stays pending; the upload may not
  // wait for it forever.
  await page.route(/assets\/seekable-webm-.*js/, () => undefined);
  await person.open();
  await record(page, 1);
  await control(page, 'done').tap();
  await asked;
  await expect.poll(() => soundsOf(site.service, person.phone)).toHaveLength(1);
});

/** The offer to open the app again, which only people who wait for something should see. */
const offer = (page: Page) => page.getByText('这部分没有加载出来');

// The stored entries put the page into the state in which it imports the file at its start.
for (const [what, file, stored] of [
  ['a notice of new terms', /assets\/notice-.*js/, { od_accepted_legal: '{"privacy":"1.6","terms":"1.4"}' }],
  ['saving talks that an earlier visit has left', /assets\/translation-screens-.*js/, { od_talk_unsaved: '1' }],
  ['the text about kept recordings at the sign-in', /assets\/at-sign-in-.*js/, { kestro_user: '' }],
] as const) {
  test(`nobody is asked to open the app again for ${what}`, async ({ page, person }) => {
    const lost = await lose(page, file);
    await person.signInOn(page);
    await page.addInitScript((entries) => Object.assign(localStorage, entries), stored);
    await page.goto('/odalen/app/');
    await lost();
    await expect(offer(page)).toHaveCount(0);
  });
}

test('nobody is asked to open the app again after deleting an imported recording', async ({ page, person }) => {
  await person.open();
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => window.__kxImport.pick('home'));
  await (await chooser).setFiles({ name: '一.wav', mimeType: 'audio/wav', buffer: silence(3) });
  await page.getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect.poll(() => page.evaluate(() => window.__kxImport.tasks().map(({ userState }) => userState))).toEqual(['done']);
  // Blocked only after the import is done, so that just the deletion meets the missing script.
  const lost = await lose(page, /assets\/remove-or-retry-.*js/);
  await page.locator('.phone-rec-list').getByText('一.wav').tap();
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '删除录音' }).tap();
  await page.locator('.kx-cfm-ok').tap();
  await lost();
  await expect(offer(page)).toHaveCount(0);
});
