/*
 * Starts a recording in the app, makes storage, time, the microphone or the shell misbehave, and
 * checks which banner, toast or notice the user then sees. The page's clock is faked, so a test
 * changes a condition and then runs the clock on until the guard's next checks can notice it. The
 * clock has to be installed before the app opens, or the app would start its timers on the real
 * one. Tests also wait for the app's recording flag before changing anything, since the tap alone
 * doesn't mean that recording has begun.
 */
import type { Page } from '@playwright/test';
import { expect, test } from './site';
import { settle } from './timing';
import { moveClock } from './upload-queue';

/** Lets the guard check twice. */
const guardChecks = (page: Page) => page.clock.runFor(6000);

/** The message, which keeps its text when it hides: the test may look late. */
const toast = (page: Page) => page.locator('#kx-toast');

/** Lets the browser report that much free storage. */
async function leaveFree(page: Page, bytes: number): Promise<void> {
  // Usage is derived from the wanted free space: 10_000_000 bytes free give a usage of 990_000_000
  // out of 1e9. The replaced function stays in the page until the next call or a reload.
  await page.evaluate((free) => {
    navigator.storage.estimate = async () => ({ quota: 1e9, usage: 1e9 - free });
  }, bytes);
  await guardChecks(page);
}

test('a full disk pauses a recording once, and the banner tells up to where it is saved', async ({ page, person }) => {
  test.setTimeout(60_000);
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.waitForFunction(() => window.__kx_app.recording);
  const banner = page.locator('.od-rec-guard');
  // The browser still reports free storage, but other apps have filled the phone: writing fails.
  await page.evaluate(() => {
    // The real method is kept first, so that the event "room" can put it back later in the same
    // page.
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
    addEventListener('room', () => (IDBObjectStore.prototype.put = put));
  });
  // Each round runs six more seconds of page time. The short timeouts of the looks below let a
  // failed one give way to the next round soon.
  const checksUntil = (shown: () => Promise<void>) => expect(async () => {
    await guardChecks(page);
    await shown();
  }).toPass();
  await checksUntil(() => expect(banner).toContainText('还没存到本机 · 请勿关闭应用', { timeout: 100 }));
  await page.evaluate(() => dispatchEvent(new Event('room')));
  await checksUntil(() => expect(banner).toBeHidden({ timeout: 100 }));
  // Two steps of shortage: 10 MB free only bring a warning, 1 MB free also pauses the recording.
  await leaveFree(page, 10_000_000);
  await expect(banner).toContainText('存储空间偏低');
  await leaveFree(page, 1_000_000);
  await expect(banner).toContainText(/音频已保存至 00:\d\d/);
  await expect(page.locator('html')).toHaveClass(/is-paused/);

  // The explanation stays as long as the pause does.
  await guardChecks(page);
  await expect(banner).toBeVisible();
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  // Storage is still at 1 MB here, so this proves that the guard doesn't pause again what the user
  // has resumed.
  await guardChecks(page);
  await expect(page.locator('html')).not.toHaveClass(/is-paused/);

  await leaveFree(page, 900_000_000);
  await expect(banner).toBeHidden();
  await leaveFree(page, 1_000_000);
  await banner.getByRole('button', { name: '结束录音' }).tap();
  await expect(page.locator('html')).not.toHaveClass(/is-recording/);
});

test('a pause for lack of storage is also reported on other screens', async ({ page, person }) => {
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.waitForFunction(() => window.__kx_app.recording);
  // Leaves the recording screen before space runs out, so that the pause has to be reported
  // elsewhere.
  await page.evaluate(() => window.__kxNavigateTo('me'));
  await leaveFree(page, 1_000_000);
  await expect(toast(page)).toHaveText('录音已暂停 · 请回到录音页查看');
});

test('before a recording gets too long for an upload, the user is warned, on other screens too', async ({ page, person }) => {
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.waitForFunction(() => window.__kx_app.recording);
  await page.evaluate(() => window.__kxNavigateTo('me'));
  await guardChecks(page);
  const notice = page.locator('.kx-rec-notices').getByText('录音快到单条上限');
  await expect(notice).toHaveCount(0);
  // A jump fires a due timer at most once, so 260 minutes pass without running each tick in
  // between.
  await page.clock.fastForward('04:20:00');
  await guardChecks(page);
  await expect(toast(page)).toContainText('请回到录音页查看');
  await expect(notice).toHaveCount(1);
  // The event is dispatched by hand, because stopping a track from a script fires no "ended".
  await page.evaluate(() => window.__kx_app._micStream!.getAudioTracks()[0]!.dispatchEvent(new Event('ended')));
  await expect(page.locator('.kx-rec-notices')).toContainText('录音中断');
  await guardChecks(page);
  await expect(notice, 'an interrupted recording gets no longer').toHaveCount(0);
});

test('an interrupted recording is reported as interrupted, not as a silent one that continues', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.waitForFunction(() => window.__kx_app.recording);
  await page.evaluate(() => window.localShell.loseRecorder());
  // Eight rounds make 48 seconds of page time, enough looks for a wrong message about silence to
  // show up before its absence is checked.
  for (let looks = 0; looks < 8; looks++) await guardChecks(page);
  await expect(page.getByText('录音中断，请检查麦克风权限')).toBeVisible();
  await expect(page.getByText('录音继续')).toHaveCount(0);
});

for (const recorder of ['shell', 'page']) {
  test(`a shell that reports silence ${recorder === 'shell' ? 'causes a' : 'causes no'} warning while the ${recorder} records`, async ({ page, person }) => {
    await page.clock.install();
    await person.putInShell();
    await page.addInitScript((who) => {
      window.KestroNative!.getCurrentLevel = () => ({ peak: 0, rms: 0 });
      // Without this method in the shell's object, the page has to record by itself, while the
      // shell still reports a level of zero.
      if (who === 'page') delete window.KestroNative!.startRecording;
    }, recorder);
    await person.open('/odalen/app/?embed=android');
    await page.getByRole('button', { name: '开始录音' }).first().tap();
    await page.waitForFunction(() => window.__kx_app.recording);
    await page.clock.runFor(3000);
    await moveClock(page, 15_000);
    await page.clock.runFor(3000);
    await settle(page);
    await expect(page.getByText('几乎收不到声音')).toHaveCount(recorder === 'shell' ? 1 : 0);
  });
}
