/*
 * Checks that fields, messages and translations stay in view when a keyboard covers the lower part
 * of the page. `openKeyboard` imitates a keyboard drawn over the page, which leaves the page's
 * size alone, and `setViewportSize` one that makes the page smaller. The tests then compare the
 * boxes of elements with the upper edge of the keyboard.
 */
import type { Page } from '@playwright/test';
import { meeting } from './meeting';
import { expect, test } from './site';

/** Opens a keyboard of this height, which iPhones draw over the page. */
const openKeyboard = (page: Page, height: number) => page.evaluate((height) => {
  // The new height hides the browser's own and can't be defined a second time, so a page can have
  // one keyboard height. The event makes the app read it.
  const visible = window.visualViewport!;
  Object.defineProperty(visible, 'height', { value: innerHeight - height });
  visible.dispatchEvent(new Event('resize'));
}, height);

test('signing in, the keyboard for numbers leaves the button visible, which it doesn’t have, and the message below', async ({ page }) => {
  await page.goto('/odalen/app/');
  await page.getByRole('button', { name: '同意并继续' }).tap();
  await page.getByLabel('请输入手机号').tap();
  await openKeyboard(page, 335);
  for (const field of ['请输入手机号', '短信验证码']) {
    await page.getByLabel(field).focus();
    const { y, height } = (await page.getByRole('alert').boundingBox())!;
    // On a page 844 high, this keyboard begins at 844 - 335 = 509. The lower edge of the message
    // may not be beneath that.
    expect(y + height, field).toBeLessThanOrEqual(844 - 335);
  }
});

test('on a phone held sideways, the buttons of a sheet leave its field visible', async ({ page, person }) => {
  person.has(meeting(60));
  await page.setViewportSize({ width: 844, height: 390 });
  await person.open();
  await page.getByText('新版本进度与发布安排').tap();
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.getByRole('button', { name: '改名' }).tap();
  const field = page.getByLabel('说话人2');
  await field.tap();
  await openKeyboard(page, 200);
  const { y, height } = (await field.boundingBox())!;
  const buttons = (await page.getByRole('button', { name: '保存' }).boundingBox())!;
  // The field could also escape the buttons by being scrolled out at the top, which this rules
  // out.
  expect(y).toBeGreaterThan(0);
  expect(y + height).toBeLessThanOrEqual(buttons.y);
});

test('on a small phone, a text that is being typed leaves room for its translation, and its controls keep their place', async ({ page, person }) => {
  await page.setViewportSize({ width: 320, height: 568 });
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByLabel('要翻译的文字').fill('明天下午三点在老地方见面。');
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  await page.getByLabel('原文').tap();
  await openKeyboard(page, 260);
  const { y } = (await page.locator('#od-tt-dst').boundingBox())!;
  // Two lines of 29 have to fit above 568 - 260 = 308, so the translation may begin at 250 at the
  // latest.
  expect(y + 2 * 29, 'end of the second line').toBeLessThanOrEqual(568 - 260);
  // A second tap on the text would clear it. In some shells, the keyboard makes the page smaller.
  const clear = page.getByRole('button', { name: '清空' }).first();
  const place = await clear.boundingBox();
  await page.setViewportSize({ width: 320, height: 308 });
  expect(await clear.boundingBox()).toEqual(place);
});
