import type { Page } from '@playwright/test';
import { expect, test } from './site';

/** Cameras that are switched on, however they were asked for. */
async function watchCameras(page: Page) {
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = [];
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
    Object.assign(window, { running: () => tracks.filter(({ readyState }) => readyState === 'live').length });
  });
  return () => page.evaluate(() => (window as unknown as { running(): number }).running());
}

const openCamera = async (page: Page) => {
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '拍照翻译' }).tap();
  await page.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0);
};

test('a photograph is translated line by line; one that fails is tried again, and the picture is saved', async ({ page, person, site }) => {
  const running = await watchCameras(page);
  await person.open();
  await openCamera(page);
  site.service.faults.add({ path: 'translate/text', status: 500, times: 1 });
  await page.getByRole('button', { name: '拍照', exact: true }).tap();
  await expect(page.getByText('翻译失败 · 原文已保留')).toBeVisible();
  expect(await running()).toBe(0);
  await page.getByRole('button', { name: '重新翻译' }).tap();
  await expect(page.getByText('[en] 本地服务的示例文字')).toBeVisible();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '保存图片' }).tap();
  expect((await download).suggestedFilename()).toMatch(/^odalen-photo-\d+\.jpg$/);
});

test('however the camera is left, it is off', async ({ page, person }) => {
  const running = await watchCameras(page);
  await person.open();
  await openCamera(page);
  expect(await running()).toBe(1);
  // Two requests at once: hidden and shown again before the first answer.
  await page.evaluate(() => {
    for (let time = 0; time < 3; time++) document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect.poll(running).toBe(1);
  await page.goBack();
  await expect(page.locator('#od-photo')).toHaveCount(0);
  await expect(page.locator('#od-talk-root')).toBeVisible();
  expect(await running()).toBe(0);
});
