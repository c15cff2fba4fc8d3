/*
 * Opens four screens that use a microphone, a camera or connections, leaves each one in different
 * ways and waits until nothing is open any more. SCREENS holds the steps for opening a screen and
 * WAYS those for leaving it; the loop makes one test for each screen and goes through the ways
 * inside it. Each round starts from the talk tab and ends on another screen, so the next round
 * opens its screen afresh.
 */
import type { Page } from '@playwright/test';
import { openSockets, speech } from '../local/service/sockets';
import { NOTHING_OPEN, watchOpenThings } from './open-things';
import { expect, test } from './site';

test.afterEach(() => speech.calm());

/**
 * Only a touchStart is sent and no touchEnd follows, so the finger is still down when the screen
 * is left. The point is 20 pixels inside the top left corner. A hidden element has no bounding
 * box, and taking x and y from it then throws.
 */
const hold = async (page: Page, selector: string) => {
  const { x, y } = (await page.locator(selector).boundingBox())!;
  const touches = await page.context().newCDPSession(page);
  await touches.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 20 }] });
};

const SCREENS: { [name: string]: (page: Page) => Promise<void> } = {
  async dictation(page) {
    await page.getByRole('button', { name: '翻译输入文字' }).tap();
    await hold(page, '.od-txtop');
    await expect(page.locator('.od-txtop.on')).toBeVisible();
  },
  async conversation(page) {
    await page.getByRole('button', { name: '对话翻译' }).tap();
    await hold(page, '[data-hk=me]');
    await expect(page.locator('.hears')).toBeVisible();
  },
  async listening(page) {
    await page.getByRole('button', { name: '同声传译' }).tap();
    await expect(page.locator('.od-ears')).toBeVisible();
  },
  async camera(page) {
    await page.getByRole('button', { name: '拍照翻译' }).tap();
    // A video has a width of 0 until its stream has delivered metadata, so this waits for a real
    // picture. The fallback covers the time before the element exists.
    await page.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0);
  },
};

const WAYS: { [name: string]: (page: Page) => Promise<unknown> } = {
  'its own back button': (page) => page.locator('[data-a=back]:visible').last().click(),
  'a step back': (page) => page.goBack(),
  'another screen': (page) => page.evaluate(() => window.__kxNavigateTo('rec')),
};

for (const [screen, open] of Object.entries(SCREENS)) {
  test(`${screen}: leaving it closes microphone, camera and connections, and ends all timers`, async ({ page, person }) => {
    test.setTimeout(120_000);
    speech.openingMs = 300;
    const things = await watchOpenThings(page);
    await person.open();
    for (const [way, leave] of Object.entries(WAYS)) {
      // The camera is therefore left in two ways, the other screens in three.
      if (screen === 'camera' && way === 'another screen') continue;
      await page.locator('.phone-bottombar [data-proto-go=talk]').click();
      await things.from();
      await open(page);
      // Without this check, a screen that failed to open would pass the checks for leaving it.
      expect((await things.now()).tracks, 'it was open').toBe(1);
      await leave(page);
      await expect.poll(things.now, way).toEqual(NOTHING_OPEN);
      await expect.poll(openSockets).toBe(0);
      // A talk that is ended with its back button shows its summary.
      await page.evaluate(() => window.__kxNavigateTo('rec'));
    }
    if (screen !== 'listening') return;
    // These visits are left while the screen may still be opening: the longest wait, 100 ms, is
    // shorter than the 300 ms set in speech.openingMs. Something that finishes opening after the
    // user has gone must be closed too.
    for (const ms of [0, 5, 30, 100]) {
      await page.evaluate(async (wait) => {
        window.__kxNavigateTo('talk-listen');
        await new Promise((resolve) => setTimeout(resolve, wait));
        window.__kxNavigateTo('rec');
      }, ms);
      await expect.poll(things.now, `left after ${ms} ms`).toEqual(NOTHING_OPEN);
    }
  });
}
