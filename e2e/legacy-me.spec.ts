/*
 * Checks the legacy account surfaces: profile and password, signing in as a guest, settings,
 * installing and downloading, and the functions published for outside scripts. Most tests open the
 * page as a signed-in person, bring up one surface through openMe and read the outcome from the
 * single toast element. Refusals and failures are set up in the service or by a route just before
 * the tap they are meant for. A last group of names is only checked for being present, with two of
 * them called.
 */
import type { Page } from '@playwright/test';
import { showLegacy } from './legacy';
import { expect, test } from './site';
import { settle } from './timing';

const toast = (page: Page) => page.locator('#kx-toast');
const shot = async (page: Page, name: string) => {
  if (process.env.SHOTS) await page.screenshot({ path: `.cache/shots/legacy-${name}.png`, fullPage: true });
};

/**
 * Goes to the tab, shows the surface and then hides the present page so that it doesn't cover it.
 * The added style and the shown surface are lost when the page is reloaded, so this has to be
 * called again afterwards.
 */
async function openMe(page: Page, surface: string) {
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await showLegacy(page, surface);
  // Installations that display the legacy surface hide the present page.
  await page.addStyleTag({ content: '.od-me-x { display: none }' });
  return page.locator(`#${surface}`);
}

test('the account panel changes profile and password; a refused password stays in its field', async ({ page, person, site }) => {
  await person.open();
  const panel = await openMe(page, 'kx-me-body');
  await panel.getByRole('button', { name: '编辑资料' }).tap();
  await panel.getByLabel('姓名').fill('林知远');
  await panel.getByLabel('职业').fill('律师');
  // Eight digits are long enough but contain no letter, so the password is refused with the rule
  // in the toast.
  await panel.getByLabel('新密码').fill('12345678');
  const save = panel.getByRole('button', { name: '保存' });
  await save.tap();
  await expect(toast(page)).toHaveText('密码需 8–64 位，且同时包含字母与数字');
  await panel.getByLabel('新密码').fill('abcd1234');
  // The refusal is given once and carries its own message, which the page must show in place of a
  // general one.
  site.service.faults.add({ path: 'auth/password/set', status: 400, body: '{"ok":false,"message":"密码太常见"}', times: 1 });
  await save.tap();
  await expect(toast(page)).toHaveText('密码太常见');
  // Profile and password are saved separately: the new name and occupation are already in place
  // although the password was refused.
  await expect(panel.locator('h2').first()).toHaveText('律师 · 林知远');
  await shot(page, 'panel');
  // The password isn't typed again, so this save can set it only if the field has kept it after
  // the refusal.
  await save.tap();
  await expect(toast(page)).toHaveText('资料与密码已保存');
  expect(site.service.store.account(person.phone).user).toMatchObject({ display_name: '林知远', occupation: '律师', has_password: true });
});

test('a user without an account can sign in from the account panel', async ({ page, person, site }) => {
  await person.open();
  // The stored user is replaced by an anonymous one before the tab is opened, so that the panel
  // offers the form for signing in.
  await page.evaluate(() => localStorage.setItem('kestro_user', '{"id":"guest","is_anonymous":true}'));
  const panel = await openMe(page, 'kx-me-body');
  await panel.getByLabel('手机号').fill(person.phone);
  await panel.getByRole('button', { name: '登录', exact: true }).tap();
  // The phone number alone isn't enough: without a code the tap only leads to this hint.
  await expect(toast(page)).toHaveText('请输入验证码');
  await panel.getByLabel('短信验证码').fill('123456');
  await shot(page, 'guest');
  // Signing in may go through either of the two addresses, so both fail once, and either message
  // is accepted below. The clearing afterwards matters because a fault that wasn't reached would
  // spoil the second attempt.
  site.service.faults.add({ path: 'auth/sms/verify', status: 500, times: 1 });
  site.service.faults.add({ path: 'auth/upgrade', status: 500, times: 1 });
  await panel.getByRole('button', { name: '登录', exact: true }).tap();
  await expect(toast(page)).toHaveText(/登录失败|验证码错误/);
  site.service.faults.clear();
  // The page is reloaded soon after this message.
  const isSignedIn = page.waitForFunction(() => document.querySelector('#kx-toast')?.textContent === '登录成功 · 本机数据已自动合并');
  await panel.getByRole('button', { name: '登录', exact: true }).tap();
  // The wait was started before the tap. Started here, it could miss the message, as the reload
  // removes it.
  await isSignedIn;
});

test('the earlier lists of settings open the export and edit the profile in place', async ({ page, person }) => {
  await person.open();
  const list = await openMe(page, 'kx-zme2');
  await expect(list.locator('.kx-zme-foot')).toContainText('Odalen 网页版 · ');
  await shot(page, 'list');
  await list.getByRole('button', { name: '数据导出' }).tap();
  await expect(page.getByRole('dialog', { name: '数据导出' })).toBeVisible();
  await page.keyboard.press('Escape');
  await page.reload();
  // A fresh load is needed to show the other list, and openMe adds its style to the new document
  // again.
  const first = await openMe(page, 'kx-zme');
  await shot(page, 'first');
  await first.getByRole('button', { name: '编辑资料' }).tap();
  await first.getByLabel('姓名').fill('小林');
  await first.getByRole('button', { name: '保存' }).tap();
  await expect(toast(page)).toHaveText('已保存');
  await first.getByRole('button', { name: '返回' }).tap();
  await expect(first.locator('strong')).toHaveText('小林');
});

test('the account dialog leads to the instructions for installing the app', async ({ page, person }) => {
  await person.open();
  // The function is published after loading, so its presence is awaited before the call.
  await page.waitForFunction(() => window.kxOpenAccountPanel);
  await page.evaluate(() => window.kxOpenAccountPanel());
  const panel = page.getByRole('dialog', { name: '账户' });
  await shot(page, 'dialog');
  await panel.getByRole('button', { name: /上安装/ }).tap();
  const centre = page.getByRole('dialog', { name: '在你的设备上安装' });
  await centre.getByRole('button', { name: /鸿蒙/ }).tap();
  await expect(centre).toContainText('点右下角菜单');
  await shot(page, 'install');
});

test('a download button links to the newest package, and ignores an address that isn\'t a web address', async ({ page, person }) => {
  // The route reads this variable each time it answers, so the assignment further down changes
  // what the page gets after the reload.
  let apkUrl = 'https://mirror.example/app.apk';
  // A HEAD request gets a 404, and the others get the description of the package with the present
  // address.
  await page.route('**/kestrix/assets/apk/**', (route) =>
    route.request().method() === 'HEAD'
      ? route.fulfill({ status: 404 })
      : route.fulfill({ json: { versionName: '2.1.0', apkUrl, notes: '更快' } }),
  );
  // An init script runs at every load ahead of the page's own scripts. After the reload the link
  // therefore starts with #before again and doesn't carry over the good address.
  await page.addInitScript(() => {
    document.addEventListener('DOMContentLoaded', () => {
      const link = Object.assign(document.createElement('a'), { id: 'kestro-hero-download', href: '#before' });
      document.body.append(link, Object.assign(document.createElement('span'), { id: 'kestro-hero-download-ver' }));
    });
  });
  await person.open();
  const button = page.locator('#kestro-hero-download');
  await expect(button).toHaveAttribute('href', apkUrl);
  await expect(page.locator('#kestro-hero-download-ver')).toHaveText('v2.1.0');
  apkUrl = 'javascript:alert(1)';
  // The response is awaited together with the reload, since it could arrive before a later wait
  // begins. An unchanged href would pass at once if it were checked too early, so the lookup must
  // have taken place, and settle gives the page time to react.
  await Promise.all([page.waitForResponse((response) => response.request().method() === 'HEAD'), page.reload()]);
  await settle(page);
  await expect(button).toHaveAttribute('href', '#before');
});

test('outside scripts find the published names of earlier versions', async ({ page, person }) => {
  person.has({ title: '周会' });
  await person.open();
  // Names are published at different moments, so the check is repeated until none is missing. The
  // spread merges window with the three objects and accepts one that is still undefined. Returning
  // the missing names instead of a boolean makes a failure show which ones they are.
  await expect.poll(() => page.evaluate(() => {
    const known = { ...window, ...window.__kxImport, ...window.__kxReclib, ...window.__kx_app } as unknown as { [name: string]: unknown };
    return ['__odSaveExport', '__kxLoadVocab', '__odMeAfterReturn', '_validate', '_syncNative', 'version', 'inline', 'isNoSpeechRec',
      '_openTranscribeLangSheet', '_setTranscribeLang', '_homeCheckUpdate', '_runGlobalSearch',
      'loadInsight', 'loadInitiatives', 'loadPreferences', '_renderCommitmentRing', '_openPreferenceAddModal', '_renderOutcomes',
      '__kxTodoHubLoad', '__kxTodoHubReload'].filter((name) => !known[name]);
  })).toEqual([]);
  await page.evaluate(() => window.__kx_app._openCommitSheet({ id: 'p', content: '发报价', person_name: '王总' }, 'pending'));
  await expect(page.getByRole('dialog')).toContainText('发报价');
  await page.keyboard.press('Escape');
  await page.evaluate(() => window.__kx_app._runGlobalSearch('周会'));
  await expect(page.locator('.kx-gsearch-item')).toContainText('周会');
});
