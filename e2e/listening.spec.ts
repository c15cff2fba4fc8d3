/*
 * Drives the lecture page in a browser against a speech service that the tests steer through the
 * shared `speech` object. Most tests set up that object and the voice before the page opens, start
 * a lecture, then speak words as numbers or cut the sockets, and compare what the page shows with
 * what was said. `speech` outlives a single test, so `speech.calm()` runs after each one. Where
 * timers matter, the page's clock is installed before opening.
 */
import type { Page } from '@playwright/test';
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { sentenceOf } from '../local/service/tones';
import { endlessAnimations } from './endless-animations';
import { expect, test, type Person } from './site';
import { settle } from './timing';
import { giveVoice, speak } from './voice';

test.afterEach(() => speech.calm());

/** Opens a lecture that hears `speak`. */
async function openLecture(page: Page, person: Person): Promise<void> {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-listen'));
  await expect(page.locator('.od-ears')).toBeVisible();
  // The visible page doesn't prove a connection. Callers use `speech.say` or `dropSockets` right
  // away, which need the socket to be open.
  await expect.poll(openSockets).toBe(1);
}

/** The length of the lecture. Two hours take four minutes of testing; a quarter of an hour shows nearly as much. */
const HOURS = Number(process.env.LECTURE_HOURS ?? 0.25);
/**
 * Applies to the sentences between the first and last of a part: 4 s of sound are followed by a
 * wait of 4000 / 60, about 67 ms.
 */
const SPEED = 60;
const RATE = 16_000;
/**
 * Sound fills all but the last 0.1 s of it. Ten words take 3 s, which leaves 1 s of a sentence as
 * the pause.
 */
const WORD_SEC = 0.3;
/** Ten words and a pause. */
const SENTENCE_SEC = 4;

// Speaks in parts of 75 sentences and cuts the connection once in each. A quarter of an hour makes
// 225 sentences, so three parts, three cuts and three memory readings.
test('a long lecture with lost connections keeps every word once, in constant memory', async ({ page, person, site }) => {
  test.setTimeout(900_000);
  Object.assign(speech, { tones: true });
  const tracked: unknown[][] = [];
  await page.exposeFunction('kestroTrack', (...event: unknown[]) => tracked.push(event));
  await giveVoice(page);
  // Replaces the microphone's audio, so that the test can speak much faster than people do.
  await page.addInitScript(() => {
    // `extends` is evaluated before the assignment, so the base is still the browser's own class.
    window.AudioWorkletNode = class extends AudioWorkletNode {
      constructor(context: BaseAudioContext, name: string) {
        super(context, name);
        // Looks up `onmessage` at each call, so the page may set its handler after constructing
        // the node.
        Object.assign(window, { hear: (samples: Float32Array) => this.port.onmessage?.(new MessageEvent('message', { data: samples })) });
        // Stops messages from the real worklet, so that only `hear` delivers samples. Calling the
        // handler directly needs no open port.
        this.port.close();
      }
    };
  });
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.getByText('聆听中')).toBeVisible();

  const devtools = await page.context().newCDPSession(page);
  const memory = async () => {
    // Without this, the reading would include garbage and rise and fall at random.
    await devtools.send('HeapProfiler.collectGarbage');
    return (await devtools.send('Runtime.getHeapUsage')).usedSize / 1_048_576;
  };
  const sentences = (HOURS * 3600) / SENTENCE_SEC;
  // Words are numbers from 0 to 11, and each sentence starts one higher than the one before:
  // sentence 5 is 5 to 11, then 0, 1, 2. Neighbours therefore differ, and a lost or doubled
  // sentence shows up in the comparison.
  const said = Array.from({ length: sentences }, (_, sentence) => Array.from({ length: 10 }, (_, word) => (sentence + word) % 12));
  const sizes: number[] = [];
  for (let at = 0; at < sentences; at += 75) {
    // Runs in the test's process and isn't awaited, so it fires while the part below is being
    // spoken.
    setTimeout(dropSockets, 1500);
    // The function runs in the page and can't see this file's constants, so they are passed in.
    await page.evaluate(async ({ part, RATE, WORD_SEC, SENTENCE_SEC, SPEED }) => {
      const hear = (window as unknown as { hear(samples: Float32Array): void }).hear;
      for (const [sentence, words] of part.entries()) {
        const samples = new Float32Array(SENTENCE_SEC * RATE);
        words.forEach((word, index) => {
          const start = Math.round(index * WORD_SEC * RATE);
          // Each word has its own pitch: word 0 is 500 Hz, word 11 is 2700 Hz.
          const step = (2 * Math.PI * (500 + word * 200)) / RATE;
          for (let sample = 0; sample < (WORD_SEC - 0.1) * RATE; sample++) samples[start + sample] = 0.4 * Math.sin(sample * step);
        });
        // The connection is cut during the first sentence. Reconnecting takes real time, and so must this sentence and the last.
        const speed = sentence === 0 || sentence === part.length - 1 ? 1 : SPEED;
        // A frame is 1600 samples, or 100 ms. At speed 1 the 40 frames of a sentence are sent in
        // step with real time; otherwise they go out at once.
        for (let frame = 0; frame < samples.length; frame += 1600) {
          hear(samples.slice(frame, frame + 1600));
          if (speed === 1) await new Promise((resolve) => setTimeout(resolve, 100));
        }
        if (speed > 1) await new Promise((resolve) => setTimeout(resolve, (SENTENCE_SEC * 1000) / speed));
      }
    }, { part: said.slice(at, at + 75), RATE, WORD_SEC, SENTENCE_SEC, SPEED });
    sizes.push(await memory());
  }
  // Waits for the last sentence to be final before ending the lecture.
  await expect(page.locator('.od-ltseg:not(.live)').last()).toContainText(sentenceOf(said.at(-1)!, 'en'));
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('已自动存档')).toBeVisible();
  const [record] = site.service.shownRecords(person.phone);
  const heard = record!.segments!.map(({ text }) => text).join(' ').split(' ');
  // Compared word by word, because segments needn't end where sentences do.
  expect(heard).toEqual(said.flatMap((words) => sentenceOf(words, 'en').split(' ')));
  expect(record!.segments!.map(({ trans }) => trans).join('')).toBe(said.map((words) => sentenceOf(words, 'zh')).join(''));
  // Measured against the first part, not the fresh page, so that start-up costs don't count. This
  // needs more than 75 sentences, or five minutes of lecture; with one part the difference is
  // always 0.
  expect(sizes.at(-1)! - sizes[0]!).toBeLessThan(6);
  // The pauses are exact zeros, as a noise gate leaves them.
  const found = ['conv', 'capture_gate_detected', { zr: expect.any(Number), peak: expect.any(Number) }];
  // One event for the whole lecture, although every sentence brings pauses.
  expect(tracked.filter(([category]) => category === 'conv')).toEqual([found]);
  await expect.poll(openSockets).toBe(0);
});

test('during a lecture, no animation is endless', async ({ page, person }) => {
  // A preference for reduced motion could switch off the very animations this looks for.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await openLecture(page, person);
  expect(await endlessAnimations(page)).toEqual([]);
});

test('a lecture without any words closes at once, also on a slow connection', async ({ page, person }) => {
  speech.openingMs = 60_000;
  await page.clock.install();
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.locator('.od-ears')).toBeVisible();
  // While its clock stands still, the page can't wait for anything.
  await page.clock.pauseAt(Date.now() + 10_000);
  await page.getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('#od-home-text')).toBeVisible();
  await expect(page.getByText('本次同传没有内容')).toHaveCount(0);
});

test('a lecture in which nothing was understood says so at its end', async ({ page, person }) => {
  await page.clock.install();
  // On a busy machine, a moment of silence may still wait in the socket: words could come from it, so the page would say nothing.
  await page.addInitScript(() => Object.defineProperty(WebSocket.prototype, 'bufferedAmount', { value: 0 }));
  await openLecture(page, person);
  // Waits until the lecture has run for at least a second.
  await expect(page.getByText(/同传 · 00:0[1-9]/)).toBeVisible();
  // Before, words may still come.
  await page.clock.runFor(6000);
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('本次同传没有内容')).toBeVisible();
});

test('without a microphone and without a network, a lecture closes at once too', async ({ page, person }) => {
  speech.openingMs = 600_000;
  await page.clock.install();
  await person.open();
  await page.evaluate(() => (navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('refused'))));
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  // Shows that the page has noticed the refused microphone before time moves on.
  await expect(page.getByRole('button', { name: '重试' })).toBeVisible();
  await page.clock.runFor(20_000);
  // Must lie ahead of the page's clock, which `runFor` has already moved by 20 s; the 10 s used
  // above would be in its past.
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('#od-home-text')).toBeVisible();
});

test('after an outage from beginning to end, the user is told that the text follows', async ({ page, person }) => {
  Object.assign(speech, { tones: true, openingMs: 600_000 });
  await giveVoice(page);
  await page.clock.install();
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.locator('.od-ears')).toBeVisible();
  await speak(page, [1, 2]);
  await page.clock.runFor(20_000);
  await expect(page.getByText('正在重连')).toBeVisible();
  const end = page.getByRole('button', { name: '结束' });
  await end.tap();
  await page.clock.runFor(8000);
  await end.tap();
  await expect(page.getByText('最后几句稍后补齐')).toBeVisible();
  await expect(page.locator('#od-home-text')).toBeVisible();
});

test('an error of the translation service stays shown after a reconnect, until new text comes', async ({ page, person }) => {
  await openLecture(page, person);
  speech.say({ type: 'error', message: 'quota' });
  const refusal = page.getByText('翻译服务暂时不可用');
  await expect(refusal).toBeVisible();
  dropSockets();
  // Seeing 0 first matters: a check for 1 alone could pass on the old socket.
  await expect.poll(openSockets).toBe(0);
  await expect.poll(openSockets).toBe(1);
  // The next check passes at once if the message is still there, so the page first gets time to
  // remove it.
  await settle(page);
  await expect(refusal).toBeVisible();
  await speak(page, [1, 2]);
  await expect(refusal).toBeHidden();
});

test('if only the speaker’s language is chosen, the next connection hears it, and the page names what is heard until then', async ({
  page, person,
}) => {
  speech.keeps = true;
  await openLecture(page, person);
  await page.getByRole('button', { name: '语言：English 译成 中文' }).tap();
  await page.getByRole('dialog', { name: '对方说（识别语言）' }).getByText('日本語').tap();
  await expect(page.getByRole('dialog', { name: '译成' })).toBeVisible();
  // Leaves the second dialog without choosing a target, so only the source language has changed.
  await page.goBack();
  await expect(page.getByText('正在收听 · EN → 中')).toBeVisible();
  // The choice alone opens no new connection.
  expect(speech.heard).toHaveLength(1);
  dropSockets();
  await expect(page.getByText('正在收听 · 日 → 中')).toBeVisible();
  expect(speech.heard.map(({ query }) => query.get('source_lang'))).toEqual(['en', 'ja']);
});

test('a sentence that an outage cut off from its translation gets it with the next one, if the first try fails', async ({
  page, person, site,
}) => {
  await openLecture(page, person);
  speech.say({ type: 'subtitle.source', text: 'not today', isFinal: true });
  await expect(page.locator('#od-ls-live')).toContainText('not today');
  // Set before the sockets drop, so that the first try meets it. Awaiting `hit` then ensures that
  // this try has failed before more is spoken.
  const failed = site.service.faults.add({ path: 'translate/text', status: 502, times: 1 }).hit;
  dropSockets();
  await failed;
  await speak(page, [5, 6, 7]);
  await expect(page.locator('#od-ls-flow')).toContainText('[zh] not today');
});

test('the translation of a lecture is spoken only while a headset is connected', async ({ page, person }) => {
  speech.tones = true;
  await giveVoice(page);
  await page.addInitScript(() => {
    const state = { hasHeadset: true, sounds: 0, change: (_: object) => {} };
    window.__odAudioRouteBridge = {
      listAudioDevices: async () => ({ hasHeadset: state.hasHeadset, outputs: [{ kind: 'bluetooth', name: '耳塞' }] }),
      addListener: (_, handler) => {
        state.change = handler;
        return {};
      },
    };
    const { start } = AudioBufferSourceNode.prototype;
    AudioBufferSourceNode.prototype.start = function (...args) {
      // Counts only what starts in the page's `__odAC` context; other sounds play uncounted.
      if (this.context === window.__odAC) state.sounds++;
      start.apply(this, args);
    };
    Object.assign(window, {
      sounds: () => state.sounds,
      plug(hasHeadset: boolean) {
        state.hasHeadset = hasHeadset;
        state.change({ hasHeadset });
      },
    });
  });
  // Sends the function as source text and calls it with `window`, so it can't use variables from
  // outside its own body.
  const shell = <Result>(run: (shell: { sounds(): number; plug(on: boolean): void }) => Result) =>
    page.evaluate(`(${String(run)})(window)`) as Promise<Result>;
  let spoken = 0;
  // Attached before the page opens, so that no socket is missed.
  page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => void (String(payload).includes('audio.tts') && spoken++)));
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.getByText('译文输出至耳机')).toBeVisible();
  await speak(page, [1, 2]);
  await expect.poll(() => shell(({ sounds }) => sounds())).toBe(1);
  await shell(({ plug }) => plug(false));
  await expect(page.getByText('字幕模式（未连接耳机）')).toBeVisible();
  await speak(page, [3, 4]);
  await expect(page.locator('#od-ls-flow')).toContainText('three four');
  // The second translation's audio did arrive, so the unchanged count below means that the page
  // kept it silent.
  await expect.poll(() => spoken).toBe(2);
  await settle(page);
  expect(await shell(({ sounds }) => sounds())).toBe(1);
  await shell(({ plug }) => plug(true));
  await expect(page.getByText('译文输出至耳机')).toBeVisible();
  await speak(page, [5, 6]);
  // 2 and not 3: the sentence held back without a headset isn't played later.
  await expect.poll(() => shell(({ sounds }) => sounds())).toBe(2);
});
