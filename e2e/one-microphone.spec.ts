import type { Page } from '@playwright/test';
import { speech } from '../local/service/sockets';
import { moveClock } from './upload-queue';
import { control, hear, record } from './recorder';
import { expect, test } from './site';
import { loudestOf, soundsOf } from './sound';
import { settle } from './timing';
import { giveVoice, speak } from './voice';

test.afterEach(() => speech.calm());

/** How often the page has asked for a microphone, and how many it has open. */
async function countMicrophones(page: Page) {
  await page.addInitScript(() => {
    const streams: MediaStream[] = [];
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      streams.push(stream);
      return stream;
    };
    Object.assign(window, { microphones: () => [streams.length, streams.filter(({ active }) => active).length] });
  });
  return () => page.evaluate(() => (window as unknown as { microphones(): [number, number] }).microphones());
}

/** As on some phones, only the newest microphone hears anything. */
const silenceOlder = (page: Page) => page.addInitScript(() => {
  const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  let older: MediaStream | undefined;
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await ask(wanted);
    for (const track of older?.getTracks() ?? []) track.enabled = false;
    return (older = stream);
  };
});

const go = (page: Page, screen: string) => page.evaluate((name) => window.__kxNavigateTo(name), screen);

test('while a recording runs, dictation and interpretation hear through its microphone, which the last of them closes', async ({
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
  await speak(page, [1, 2]);
  await page.keyboard.up('Enter');
  await expect(page.locator('#od-tt-in')).toHaveValue('一二');
  // Nobody in the meeting wants to hear that by itself.
  const read = () => site.service.log.filter(({ path }) => path === 'translate/tts').length;
  const readBefore = read();
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 一二');
  await settle(page);
  expect(read()).toBe(readBefore);

  await go(page, 'talk-listen');
  await expect(page.locator('.od-ears')).toBeVisible();
  await speak(page, [3, 4]);
  await expect(page.locator('#od-ls-flow')).toContainText('three four');
  // Ended by its notification, the recording leaves the lecture its ears.
  await page.evaluate(() => window.__recActionHandler('finish'));
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await speak(page, [5, 6]);
  await expect(page.locator('#od-ls-flow')).toContainText('five six');
  expect(await microphones()).toEqual([1, 1]);
  await go(page, 'rec');
  await expect.poll(microphones).toEqual([1, 0]);
});

test('while the shell records, a lecture hears what the shell hears', async ({ page, person }) => {
  const microphones = await countMicrophones(page);
  await person.openInShell();
  await record(page, 1);
  const before = await microphones();
  await go(page, 'talk-listen');
  await expect(page.locator('#od-ls-flow .src').first()).toBeVisible();
  expect(await microphones()).toEqual(before);
  await go(page, 'transcript');
  await control(page, 'done').tap();
});

test('a conversation takes the headset’s voice link from no recording, whether it comes before or after', async ({ page, person }) => {
  speech.openingMs = 20_000;
  await page.addInitScript(() => {
    const calls: string[] = [];
    window.__odAudioRouteBridge = {
      listAudioDevices: async () => ({ hasHeadset: true, outputs: [{ kind: 'bluetooth', name: '耳塞' }] }),
      startSco: async () => calls.push('start'),
      stopSco: async () => calls.push('stop'),
    };
    Object.assign(window, { voiceLink: () => calls });
  });
  const voiceLink = () => page.evaluate(() => (window as unknown as { voiceLink(): string[] }).voiceLink());
  await person.open();
  const talk = async () => {
    await go(page, 'talk-live');
    await page.locator('[data-hk=me]').focus();
    await page.keyboard.down('Enter');
    await expect(page.getByText('🎧 耳塞')).toBeVisible();
    // Held for less, the key was tapped by mistake.
    await moveClock(page, 600);
    await page.keyboard.up('Enter');
  };
  await talk();
  expect(await voiceLink()).toEqual(['start']);
  // Its last words are still awaited.
  await go(page, 'rec');
  await expect.poll(voiceLink, { timeout: 3000 }).toEqual(['start', 'stop']);
  await record(page, 1);
  await talk();
  await go(page, 'transcript');
  await control(page, 'done').tap();
  expect(await voiceLink()).toEqual(['start', 'stop']);
});

test('every screen says that a call has the microphone', async ({ page, person }) => {
  await person.open();
  await record(page, 1);
  await go(page, 'rec');
  const hold = (muted: boolean) => page.evaluate((value) => {
    const [track] = window.__kx_app._micStream!.getAudioTracks();
    Object.defineProperty(track, 'muted', { value, configurable: true });
    track!.dispatchEvent(new Event(value ? 'mute' : 'unmute'));
  }, muted);
  const said = page.locator('#kxRecLabel');
  await hold(true);
  const state = page.locator('.kx-s11-live-state');
  await expect(said).toContainText('录音已被系统暂停');
  await expect(state).toHaveText('已被系统暂停');
  await hold(false);
  await expect(said).toContainText('正在录音');
  await expect(state).toHaveText('录音中');
  await go(page, 'transcript');
  await control(page, 'done').tap();
});

test('whatever listens beside it, a recording has sound in every second, also on phones that silence older microphones', async ({
  page,
  person,
  site,
}) => {
  await silenceOlder(page);
  await person.open();
  await record(page, 1);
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
  expect(loudest.length).toBeGreaterThan(3);
  // The stand-in for a microphone beeps once a second.
  expect(Math.min(...loudest)).toBeGreaterThan(0.1);
});

test('where the shell passes no sound on, captions hear through the page, and dictation beside them', async ({ page, person }) => {
  const microphones = await countMicrophones(page);
  await person.openInShell();
  await page.evaluate(() => (window.KestroNative!.nativePcmStream = false));
  await record(page, 1);
  // The stand-in's own, and the page's.
  await expect.poll(microphones).toEqual([2, 2]);
  await go(page, 'talk-text');
  await page.locator('.od-txtop').focus();
  await page.keyboard.down('Enter');
  await settle(page);
  await page.keyboard.up('Enter');
  expect(await microphones()).toEqual([2, 2]);
});
