/*
 * Drives the app from the outside to check two paths to the minutes of a recording. One starts
 * without an account and makes the recording through the page; the other seeds one and opens the
 * app already signed in.
 */
import { expect, test } from './site';
import { settle } from './timing';

test('a new user accepts the terms, signs in, makes a recording and reads its minutes', async ({ page, person, site }) => {
  await page.goto('/odalen/app/');
  await page.getByRole('button', { name: '同意并继续' }).tap();
  await page.getByLabel('请输入手机号').fill(person.phone);
  await page.getByLabel('我已阅读并同意').check();
  await page.getByRole('button', { name: '获取验证码' }).tap();
  await page.getByLabel('短信验证码').fill('123456');
  await page.getByRole('button', { name: '继续', exact: true }).tap();

  await page.getByRole('button', { name: '开始使用' }).tap();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.locator('.phone-recbtn').tap();
  // Comparing the timer as text works because its fields have a fixed width: '00:00:10' comes
  // after '00:00:02'.
  await page.waitForFunction(() => document.querySelector('.phone-rectimer')!.textContent! >= '00:00:02');
  await page.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();

  await expect.poll(() => site.service.shownRecords(person.phone)[0]?.enrichment_status).toBe('done');
  await page.locator('.kx-rl-row').first().tap();
  await expect(page.locator('[data-proto-state="summary"]')).toContainText('这是本地服务的示例');
});

test('markup in the texts of a recording is shown as text and never runs', async ({ page, person }) => {
  const hostile = '<img src=x onerror="document.title=1">“\'&\u202e';
  person.has({ title: hostile, summary: hostile, decisions: [hostile], todos: [{ title: hostile }], transcript: hostile });
  await person.open();
  await page.locator('.kx-rl-row').tap();
  await expect(page.locator('[data-proto-state="summary"]')).toContainText('<img src=x');
  await settle(page);
  // Had the image become an element, its failed load would have set the title to 1.
  await expect(page).not.toHaveTitle('1');
});
