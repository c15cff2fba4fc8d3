/*
 * Checks that features which listen at the same time share a microphone, that the last of them
 * closes it, and that a recording keeps its sound meanwhile. Replacements for `getUserMedia` and a
 * headset bridge are installed as init scripts, which run when a page loads, so they are added
 * before the person opens the app. The tests then move between screens with `go`, and talk by
 * holding Enter on a focused button. What they compare is the number of microphones, the calls to
 * the bridge, the texts on the screen or the saved sound.
 */
import type { Page } from '@playwright/test';
import { speech } from '../local/service/sockets';
import { moveClock } from './upload-queue';
import { control, hear, record } from './recorder';
import { expect, test } from './site';
import { loudestOf, soundsOf } from './sound';
import { settle } from './timing';
import { giveVoice, speak } from './voice';

// Tests here set `speech.tones` and `speech.openingMs`. `speech` is shared by the tests of a
// process, so a setting left in place would reach the next one.
test.afterEach(() => speech.calm());

/** Gives a function that returns how often the page has opened a microphone, and how many are open now. */
async function countMicrophones(page: Page) {
  await page.addInitScript(() => {
    const streams: MediaStream[] = [];
    // The original method is bound, because a browser rejects `getUserMedia` when it is called
    // without its `mediaDevices` object.
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      streams.push(stream);
      return stream;
    };
    // The first number never falls, since closed streams stay in the list. A stream is active
    // while one of its tracks is live, so one microphone that was opened and closed gives [1, 0].
    Object.assign(window, { microphones: () => [streams.length, streams.filter(({ active }) => active).length] });
  });
  return () => page.evaluate(() => (window as unknown as { microphones(): [number, number] }).microphones());
}

/** Imitates phones on which a new microphone mutes the one before. */
const silenceOlder = (page: Page) => page.addInitScript(() => {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  let older: MediaStream | undefined;
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await ask(wanted);
    // A disabled track stays live but delivers silence, and the page gets no event about it. At
    // the first request `older` is undefined, and the loop has nothing to do.
    for (const track of older?.getTracks() ?? []) track.enabled = false;
    return (older = stream);
  };
});

const go = (page: Page, screen: string) => page.evaluate((name) => window.__kxNavigateTo(name), screen);

test('dictation and interpretation share the microphone of a running recording; the last of them closes it', async ({
  page, person, site,
}) => {
  speech.tones = true;
  await giveVoice(page);
  const microphones = await countMicrophones(page);
  await person.open();
  await record(page, 1);
  await go(page, 'talk-text');
  await page.locator('.od-txtop').focus();
  await page.keyboard.down('Enter');
  await expect(page.locator('.od-txtop.on')).toBeVisible();
  // The numbers given to `speak` come back as words: 1 and 2 as '一二' in the dictation, 3 and 4 as
  // 'three four' in the interpretation. Different numbers at each step keep an earlier text from
  // passing for a new one.
  await speak(page, [1, 2]);
  await page.keyboard.up('Enter');
  await expect(page.locator('#od-tt-in')).toHaveValue('一二');
  // During a recording, translations aren't read aloud by themselves.
  const read = () => site.service.log.filter(({ path }) => path === 'translate/tts').length;
  // The count is taken before the translation is awaited, and compared after `settle`, so that a
  // request which follows the translation is noticed too.
  const readBefore = read();
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 一二');
  await settle(page);
  expect(read()).toBe(readBefore);

  await go(page, 'talk-listen');
  await expect(page.locator('.od-ears')).toBeVisible();
  await speak(page, [3, 4]);
  await expect(page.locator('#od-ls-flow')).toContainText('three four');
  // The recording is ended from its notification: the interpretation goes on hearing.
  await page.evaluate(() => window.__recActionHandler('finish'));
  // The recording has reached the service, so its recorder is done. Words spoken after this show
  // that the interpretation hasn't lost the microphone with it.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await speak(page, [5, 6]);
  await expect(page.locator('#od-ls-flow')).toContainText('five six');
  // Recording, dictation and interpretation have opened one microphone between them, and it is
  // still open. Leaving the screen then gives [1, 0]: closed, and not opened anew.
  expect(await microphones()).toEqual([1, 1]);
  await go(page, 'rec');
  await expect.poll(microphones).toEqual([1, 0]);
});

test('while the shell records, a lecture is interpreted from the sound of the shell, without a microphone of its own', async ({
  page, person,
}) => {
  const microphones = await countMicrophones(page);
  await person.openInShell();
  await record(page, 1);
  // The local shell may have a microphone of its own, so the numbers are compared with those after
  // the recording began, and not with fixed ones.
  const before = await microphones();
  await go(page, 'talk-listen');
  await expect(page.locator('#od-ls-flow .src').first()).toBeVisible();
  expect(await microphones()).toEqual(before);
  await go(page, 'transcript');
  await control(page, 'done').tap();
});

test('a conversation uses the voice link of a headset, but never during a recording', async ({ page, person }) => {
  speech.openingMs = 20_000;
  await page.addInitScript(() => {
    const calls: string[] = [];
    // The bridge stands in for a phone with a Bluetooth headset. Each call is written to `calls`,
    // so the test sees the order of opening and closing as well as the number.
    window.__odAudioRouteBridge = {
      listAudioDevices: async () => ({ hasHeadset: true, outputs: [{ kind: 'bluetooth', name: '耳塞' }] }),
      startSco: async () => calls.push('start'),
      stopSco: async () => calls.push('stop'),
    };
    Object.assign(window, { voiceLink: () => calls });
  });
  /** The calls that have opened and closed the voice link. */
  const voiceLink = () => page.evaluate(() => (window as unknown as { voiceLink(): string[] }).voiceLink());
  await person.open();
  const talk = async () => {
    await go(page, 'talk-live');
    await page.locator('[data-hk=me]').focus();
    await page.keyboard.down('Enter');
    await expect(page.getByText('🎧 耳塞')).toBeVisible();
    // A shorter press counts as a tap by mistake.
    await moveClock(page, 600);
    await page.keyboard.up('Enter');
  };
  await talk();
  expect(await voiceLink()).toEqual(['start']);
  // The link is closed at once, although the last words of the conversation are still awaited.
  await go(page, 'rec');
  // The limit of 3 seconds is far below the 20 seconds in `speech.openingMs`. A link that stayed
  // open until the speech service was ready would fail here.
  await expect.poll(voiceLink, { timeout: 3000 }).toEqual(['start', 'stop']);
  await record(page, 1);
  await talk();
  await go(page, 'transcript');
  await control(page, 'done').tap();
  // The list is the same as before the recording, so the second conversation neither opened the
  // link nor closed it once more.
  expect(await voiceLink()).toEqual(['start', 'stop']);
});

test('while a phone call mutes a recording, all screens show that it is paused', async ({ page, person }) => {
  await person.open();
  await record(page, 1);
  await go(page, 'rec');
  const mute = (muted: boolean) => page.evaluate((value) => {
    const [track] = window.__kx_app._micStream!.getAudioTracks();
    // `muted` is read-only on a track, so a property of the object itself hides it. It is
    // configurable because the second call defines it again, and the event is sent by hand, as the
    // new value alone tells nobody.
    Object.defineProperty(track, 'muted', { value, configurable: true });
    track!.dispatchEvent(new Event(value ? 'mute' : 'unmute'));
  }, muted);
  const label = page.locator('#kxRecLabel');
  await mute(true);
  const state = page.locator('.kx-s11-live-state');
  await expect(label).toContainText('录音已被系统暂停');
  await expect(state).toHaveText('已被系统暂停');
  await mute(false);
  await expect(label).toContainText('正在录音');
  await expect(state).toHaveText('录音中');
  await go(page, 'transcript');
  await control(page, 'done').tap();
});

test('a recording has sound in every second while other features listen, even on phones that mute older microphones', async ({
  page,
  person,
  site,
}) => {
  await silenceOlder(page);
  await person.open();
  await record(page, 1);
  // On these screens a key is held to talk, and each may ask for a microphone that would silence
  // the recording's. The listening screen follows separately, because it starts to hear when it is
  // opened.
  for (const [screen, key] of [['chat', '#od-askmic'], ['talk-live', '[data-hk=me]'], ['talk-text', '.od-txtop']] as const) {
    await go(page, screen);
    await page.locator(key).focus();
    await page.keyboard.down('Enter');
    await hear(page, 800);
    await page.keyboard.up('Enter');
  }
  await go(page, 'talk-listen');
  await expect(page.locator('.od-ears')).toBeVisible();
  await go(page, 'transcript');
  await hear(page, 1000);
  await control(page, 'done').tap();
  const saved = () => soundsOf(site.service, person.phone)[0];
  await expect.poll(saved).toBeTruthy();
  const loudest = await loudestOf(page, saved()!);
  // An empty list would pass the next check, because `Math.min()` without values is Infinity. A
  // recording silenced on the way has a value near 0 and fails there.
  expect(loudest.length).toBeGreaterThan(3);
  // The browser's fake microphone beeps once a second.
  expect(Math.min(...loudest)).toBeGreaterThan(0.1);
});

test('if the shell passes no sound to the page, captions and dictation share one microphone of the page', async ({ page, person }) => {
  const microphones = await countMicrophones(page);
  await person.openInShell();
  // The flag is changed after the shell has been opened and before the recording starts, so the
  // recording already finds a shell that gives it no sound.
  await page.evaluate(() => (window.KestroNative!.nativePcmStream = false));
  await record(page, 1);
  // One of the local shell, and one of the page.
  await expect.poll(microphones).toEqual([2, 2]);
  await go(page, 'talk-text');
  await page.locator('.od-txtop').focus();
  await page.keyboard.down('Enter');
  await settle(page);
  await page.keyboard.up('Enter');
  // The numbers are unchanged after the dictation, so it has used the microphone that the page had
  // opened for the captions.
  expect(await microphones()).toEqual([2, 2]);
});
