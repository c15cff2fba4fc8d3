/*
 * Tests the camera screen from a photo or an album picture to its translation, its saving and its
 * entry among the recent ones. Some tests hold a step back: a replaced `decode` or `readAsDataURL`
 * waits for an event from the test, so that a restart of the camera or a second photo comes in
 * between. Cameras are counted by a wrapper around `getUserMedia`, added before the app is opened.
 * Failures and special answers come from faults that are added to the local service.
 */
import { readFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import { refusal } from './refusal';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { settle } from './timing';

/** Returns a function that counts the cameras in use. */
async function watchCameras(page: Page) {
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = [];
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
    // A stopped track has the state 'ended' and drops out of the count. A request that is still
    // waiting for its stream isn't counted yet.
    Object.assign(window, { running: () => tracks.filter(({ readyState }) => readyState === 'live').length });
  });
  return () => page.evaluate(() => (window as unknown as { running(): number }).running());
}

const openCamera = async (page: Page) => {
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '拍照翻译' }).tap();
  // The video has a width once the camera delivers pictures. Without a video element the
  // expression gives 0, so the wait goes on.
  await page.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0);
};

test('a photo without text says so, and can be saved; a long line can be read whole, and its failed translation be retried', async ({
  page, person, site,
}) => {
  const running = await watchCameras(page);
  const src = '本店招牌牛肉面选用新鲜牛腱，慢火炖煮六小时，汤头浓郁。不吃香菜的客人请提前告诉服务员。';
  // This fault answers the first request and is used up. The next one, without `times`, answers
  // all later requests with the long line.
  site.service.faults.add({ path: 'translate/photo', ...refusal(200, 'NO_TEXT', 'no text'), times: 1 });
  site.service.faults.add({
    path: 'translate/photo', status: 200, headers: { 'content-type': 'application/json' }, body: JSON.stringify({ items: [{ src }] }),
  });
  await person.open();
  await openCamera(page);
  // The second attempt finds the line, but its translation fails once. The original therefore
  // stays on the screen, with a button that asks for the translation again.
  site.service.faults.add({ path: 'translate/text', status: 500, times: 1 });
  await page.getByRole('button', { name: '拍照', exact: true }).tap();
  await expect(page.getByText('未识别到可读文字')).toBeVisible();
  await page.getByRole('button', { name: '保存图片' }).tap();
  await expect(page.getByText('已保存图片')).toBeVisible();
  await page.getByRole('button', { name: '重试识别' }).tap();
  await expect(page.getByText('翻译失败 · 原文已保留')).toBeVisible();
  expect(await running()).toBe(0);
  // `scrollHeight` is the height of the whole text and `clientHeight` what the field shows. A text
  // of 60 in a field of 40 would leave 20 out of sight; 0 means that it can be read whole.
  const hidden = await page.getByLabel('编辑第1行原文').evaluate((field) => field.scrollHeight - field.clientHeight);
  expect(hidden, 'height of the text beyond its field').toBe(0);
  await page.getByRole('button', { name: '重新翻译' }).tap();
  await expect(page.locator('#od-photo').getByText(`[en] ${src}`)).toBeVisible();
  // The wait begins before the tap, because a download that starts at once would otherwise be
  // missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '保存图片' }).tap();
  expect((await download).suggestedFilename()).toMatch(/^odalen-photo-\d+\.jpg$/);
  // The photo has been complete since then. A correction doesn't save it again.
  await page.getByLabel('编辑第1行原文').fill('牛肉面');
  await page.getByRole('button', { name: '重新翻译' }).tap();
  await expect(page.getByText('[en] 牛肉面')).toBeVisible();
  await page.getByRole('button', { name: '返回' }).tap();
  // A list with one pattern also demands exactly one entry. It begins with the first translation,
  // so the corrected line has neither added an entry nor replaced it.
  await expect(page.locator('#od-home-recent .t')).toHaveText([/^“📷 \[en\] 本店招牌/]);
});

test('a translated picture is listed as soon as the camera screen is closed', async ({ page, person }) => {
  await person.open();
  await openCamera(page);
  await page.getByRole('button', { name: '拍照', exact: true }).tap();
  // The list beneath may have it already.
  await expect(page.locator('#od-photo').getByText('[en] 本地服务的示例文字')).toBeVisible();
  await page.getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('#od-home-recent')).toContainText('📷 [en] 本地服务的示例文字');
});

test('languages chosen on the camera screen are those of the home screen too', async ({ page, person }) => {
  await person.open();
  await openCamera(page);
  await page.locator('#od-photo').getByRole('button', { name: /^语言：/ }).tap();
  // The choice of the original's language is followed by the dialog for the target, without
  // another tap on the button.
  await page.getByRole('dialog', { name: '原文语言' }).getByText('English').tap();
  await page.getByRole('dialog', { name: '目标语言' }).getByText('Deutsch').tap();
  await page.goBack();
  await expect(page.locator('#od-talk-root').getByRole('button', { name: '语言：English 译成 Deutsch' })).toBeVisible();
});

test('leaving the camera screen switches the camera off, even when it was started twice', async ({ page, person }) => {
  const running = await watchCameras(page);
  await person.open();
  await openCamera(page);
  expect(await running()).toBe(1);
  // The screen asks for the camera again before the earlier requests have been answered, as after a quick change of apps.
  await page.evaluate(() => {
    // The three events are sent in one turn, so no request for the camera can be answered between
    // them.
    for (let time = 0; time < 3; time++) document.dispatchEvent(new Event('visibilitychange'));
  });
  // Streams that arrive from the extra requests have to be stopped until one is left. The numbers
  // may be higher for a moment, hence the poll.
  await expect.poll(running).toBe(1);
  await page.goBack();
  // The camera is counted after its screen has gone from the page, so the count can't be taken
  // while the screen is still closing.
  await expect(page.locator('#od-photo')).toHaveCount(0);
  await expect(page.locator('#od-talk-root')).toBeVisible();
  expect(await running()).toBe(0);
});

test('a large picture from the album is shown for cropping, though the camera starts again while it loads', async ({ page, person }) => {
  await person.open();
  await openCamera(page);
  await page.evaluate(() => {
    window.__KESTRO_FEATURES__ = { photo_editor_v1: true };
    const { decode } = HTMLImageElement.prototype;
    // A `function` is needed, because `this` is the image, which the original `decode` has to be
    // called with. The mark on the body tells the test that loading has begun, and 'loaded' lets
    // it continue.
    HTMLImageElement.prototype.decode = async function () {
      document.body.dataset.loads = '';
      await new Promise((resolve) => addEventListener('loaded', resolve));
      return decode.call(this);
    };
  });
  // The system's picker covers the page.
  await setHidden(page, true);
  await page.getByLabel('相册').setInputFiles({ name: 'menu.png', mimeType: 'image/png', buffer: readFileSync('docs/screenshot.png') });
  await page.locator('[data-loads]').waitFor();
  // The page becomes visible while the picture is still held back, so the camera starts again
  // first. The picture is released after that and has to be shown all the same.
  await setHidden(page, false);
  await page.evaluate(() => dispatchEvent(new Event('loaded')));
  await expect(page.getByRole('button', { name: '使用此区域' })).toBeVisible();
});

test('a picture from the album that takes long to read doesn’t replace a later photo', async ({ page, person, site }) => {
  await person.open();
  await openCamera(page);
  await page.evaluate(() => {
    const read = FileReader.prototype.readAsDataURL;
    // Reading starts when the test sends 'read'. The arrow function keeps the reader as `this`,
    // and the listener for 'loadend' is added before the read, so that the mark on the body is
    // certain to follow it.
    FileReader.prototype.readAsDataURL = function (file) {
      addEventListener('read', () => {
        this.addEventListener('loadend', () => (document.body.dataset.read = ''));
        read.call(this, file);
      });
    };
  });
  await page.getByLabel('相册').setInputFiles('docs/screenshot.png');
  await page.getByRole('button', { name: '拍照', exact: true }).tap();
  await expect(page.locator('#od-photo').getByText('[en] 本地服务的示例文字')).toBeVisible();
  const translated = () => site.service.log.filter(({ path }) => path === 'translate/photo').length;
  // The later photo has been translated by now, so its request is part of this number. One more
  // would mean that the old picture was sent after all.
  const before = translated();
  await page.evaluate(() => dispatchEvent(new Event('read')));
  await page.locator('[data-read]').waitFor({ state: 'attached' });
  // The mark shows that the file has been read, not that the app has dealt with it. `settle`
  // leaves time for a late request before the numbers are compared.
  await settle(page);
  expect(translated()).toBe(before);
});
