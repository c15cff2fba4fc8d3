/*
 * Checks that recordings and uploads held by the native shell survive the end of the app's page.
 * An outer page keeps the simulated shell alive, while the app runs in a frame that is replaced to
 * imitate closing and reopening it. Each test therefore calls `putInShell` and `shellAround`
 * first, then opens `SHELL`, and only then starts the app. Outer page and frame share one origin,
 * and with it the stored session and the shell's objects.
 */
import type { FrameLocator, Page } from '@playwright/test';
import { speech } from '../local/service/sockets';
import { expect, test } from './site';
import { lengthOf, soundsOf } from './sound';
import { gate } from './timing';
import { giveVoice, keepSilent, speak } from './voice';

test.afterEach(() => speech.calm());

const SHELL = '/odalen/shell.html';

/** Puts the shell into an outer page, where it outlives the app. The returned function starts the app anew, in a frame. */
async function shellAround(page: Page): Promise<() => Promise<FrameLocator>> {
  const body = '<meta name="viewport" content="width=device-width"><body style="margin: 0">';
  await page.route(`**${SHELL}`, (route) => route.fulfill({ contentType: 'text/html', body }));
  await page.addInitScript(() => {
    // Init scripts also run in frames. The outer page keeps its own shell, and each frame takes
    // over the objects of its parent, so a second app meets the shell that the first one used.
    if (top === self) return;
    const { KestroNative, AndroidNative, Capacitor } = parent;
    Object.assign(window, { KestroNative, AndroidNative, Capacitor });
    // An event of the outer window doesn't reach the frame. The sound is dispatched again there,
    // with the same detail.
    const passOn = ({ detail }: WindowEventMap['kestro-native-pcm']) =>
      window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail }));
    parent.addEventListener('kestro-native-pcm', passOn);
    // The outer window outlives the frame. Without this, it would go on calling the listener of an
    // app that is gone.
    addEventListener('pagehide', () => parent.removeEventListener('kestro-native-pcm', passOn));
  });
  return async () => {
    await page.evaluate(() => {
      const app = document.createElement('iframe');
      Object.assign(app, { src: '/odalen/app/?embed=android', allow: 'microphone', width: 390, height: 844 });
      app.style.border = '0';
      // The old frame is removed in the same step, which ends its app before the new one loads.
      document.body.replaceChildren(app);
    });
    return page.frameLocator('iframe');
  };
}

async function interpret(app: FrameLocator): Promise<void> {
  // `speech.heard` keeps the connections of the whole test. Only those after this index count, or
  // the second call would be satisfied by the first app's connection.
  const heard = speech.heard.length;
  await app.getByRole('button', { name: '同传 · 关' }).tap();
  await app.getByRole('button', { name: '中文' }).tap();
  // Returning only once sound has arrived at the translation means that the next words are spoken
  // to a running interpretation.
  await expect.poll(() => speech.heard.slice(heard).some(({ path, frames }) => path.includes('translate') && frames.length > 0)).toBe(true);
}

test('a recording with interpretation that outlives its page goes on in the next one, with its sound and captions', async ({
  page, person, site,
}) => {
  Object.assign(speech, { tones: true, finalMs: 100, keeps: true });
  await giveVoice(page);
  await person.putInShell();
  const start = await shellAround(page);
  await person.open(SHELL);
  const first = await start();
  await first.getByRole('button', { name: '开始录音' }).first().tap();
  await interpret(first);
  await speak(page, [1, 2, 3, 4]);
  await keepSilent(page, 800);
  await expect(first.locator('.kx-stream-trg')).toHaveText('一二三四');

  const next = await start();
  // Nobody has tapped to continue yet, so these two words are missing from the captions below. The
  // sound must still hold them: without two of nine words, 4.6 s would shrink to about 3.6 s.
  await speak(page, [5, 6]);
  await next.getByRole('button', { name: '继续录音' }).tap();
  await expect(next.locator('.kx-stream-src')).toHaveText('one two three four');
  await interpret(next);
  await speak(page, [7, 8, 9]);
  await keepSilent(page, 800);
  await expect(next.locator('.kx-stream-src')).toHaveText('one two three four seven eight nine');
  await expect(next.locator('.kx-stream-trg')).toHaveText('七八九');
  await next.getByRole('button', { name: '完成' }).first().tap();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ transcript }) => transcript)).toEqual([
    'one two three four seven eight nine',
  ]);
  // Only while somebody speaks does this microphone deliver sound: 4.6 s in all.
  expect(await lengthOf(page, soundsOf(site.service, person.phone)[0]!)).toBeGreaterThan(4.3);
});

test('a recording that the shell makes for the version before this page goes on, and is uploaded', async ({ page, person, site }) => {
  await person.putInShell();
  const start = await shellAround(page);
  await person.open(SHELL);
  await page.evaluate(async () => {
    const user = JSON.parse(localStorage.kestro_user as string) as { id: string };
    localStorage.removeItem('kx_first_user');
    // That version has stored the id as the service sends it, and notes nothing about the recording.
    localStorage.kestro_user = JSON.stringify({ ...user, id: Number(user.id) });
    // The shell records before any app is open, so the app has to find the recording by itself.
    await window.KestroNative!.startRecording!();
  });
  const app = await start();
  await app.getByRole('button', { name: '继续录音' }).tap();
  await expect(app.locator('.phone-rectimer')).toHaveText(/:0[2-9]$/);
  // The renewed session names the same user.
  await page.frames()[1]!.evaluate(() => {
    // An expiry of 1, in seconds since 1970, is long past, so the session has to be renewed.
    localStorage.kestro_access_exp = '1';
    return window.KestroAuth.freshAccess();
  });
  await app.getByRole('button', { name: '完成' }).first().tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a recording whose upload the shell ends after the app was closed is listed with its minutes when the app is opened again', async ({
  page, person, site,
}) => {
  await person.putInShell();
  const start = await shellAround(page);
  await person.open(SHELL);
  // The shell deletes the sound after the upload: it can't be sent again.
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { uploadRecording } = shell;
    shell.uploadRecording = (...upload) => {
      // Replaced before the first upload starts, so any further attempt fails, even one made while
      // the first is still running.
      shell.uploadRecording = async () => ({ ok: false, status: 0, body: '' });
      return uploadRecording!(...upload);
    };
  });
  const first = await start();
  await first.getByRole('button', { name: '开始录音' }).first().tap();
  await expect(first.locator('.phone-rectimer')).toHaveText('00:00:02');
  const line = gate();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened }).hit;
  await first.getByRole('button', { name: '完成' }).first().tap();
  // The request must have reached the service before the app is replaced. Its reply is held until
  // the next app shows the task.
  await sent;
  const next = await start();
  await expect(next.locator('.kx-rl-task')).toBeVisible();
  line.open();
  await expect(next.locator('.kx-rl-row')).toHaveCount(1);
  await expect(next.locator('.kx-rl-row')).not.toContainText('处理中');
  await expect(next.locator('.kx-rl-task')).toHaveCount(0);
});
