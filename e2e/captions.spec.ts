/*
 * Runs the page's live captions in a browser and compares their text with what was said to them.
 * Tests start captions through `window.kxStreamASR` or by making a recording. The words come from
 * the local service, which the tests steer directly through `speech`, `dropSockets` and
 * `openSockets`. Where a test dictates the words itself, it sets `speech.tones` before the
 * captions start, waits for one open socket, calls `speech.say` and polls the text. `speech`
 * outlives a page, so it is calmed after each test.
 */
import type { Page } from '@playwright/test';
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { control, record } from './recorder';
import { expect, test } from './site';
import { settle } from './timing';

/** Gives a function that counts the live microphone tracks and the open audio contexts. */
async function watchAudio(page: Page): Promise<() => Promise<{ tracks: number; contexts: number }>> {
  // An init script runs before the page's own scripts, so this must be called before the page is
  // opened.
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = [];
    const contexts: AudioContext[] = [];
    Object.assign(window, { opened: { tracks, contexts } });
    // Taken off its object without `bind`, getUserMedia would throw an illegal invocation.
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
    // The `extends` clause is evaluated before the assignment, so it still means the browser's
    // class.
    window.AudioContext = class extends AudioContext {
      constructor(options?: AudioContextOptions) {
        super(options);
        contexts.push(this);
      }
    };
  });
  // The arrays only grow. Ended tracks and closed contexts drop out because their state is read at
  // each call.
  return () =>
    page.evaluate(() => {
      const { opened } = window as unknown as { opened: { tracks: MediaStreamTrack[]; contexts: AudioContext[] } };
      return {
        tracks: opened.tracks.filter(({ readyState }) => readyState === 'live').length,
        contexts: opened.contexts.filter(({ state }) => state !== 'closed').length,
      };
    });
}

test.afterEach(() => speech.calm());

const start = (page: Page) => page.evaluate(() => window.kxStreamASR.start());
const stop = (page: Page) => page.evaluate(() => window.kxStreamASR.stop());
/**
 * Holds confirmed sentences only, while `text()` also contains the unfinished one.
 */
const finalText = (page: Page) => page.evaluate(() => window.kxStreamASR._state.finalText);

test('captions keep their confirmed text when the connection is lost five times', async ({ page, person }) => {
  test.setTimeout(60_000);
  await person.open();
  await start(page);
  let confirmed = '';
  for (let drop = 0; drop < 5; drop++) {
    // In the first round `confirmed` is empty, so this waits for the first sentence; later rounds
    // wait for a new one.
    await expect.poll(() => finalText(page), { timeout: 15_000 }).not.toBe(confirmed);
    dropSockets();
    const before = confirmed;
    // Read after the drop, so a sentence confirmed just before it counts too. The text may have
    // grown, hence a comparison of beginnings.
    confirmed = await finalText(page);
    expect(confirmed.startsWith(before)).toBe(true);
  }
  await expect.poll(() => finalText(page), { timeout: 15_000 }).not.toBe(confirmed);
  expect((await stop(page)).startsWith(confirmed)).toBe(true);
});

test('captions join English sentences with a space, and Chinese ones without', async ({ page, person }) => {
  // Without this, the recogniser of the local service would add sentences of its own.
  speech.tones = true;
  await person.open();
  await start(page);
  const text = () => page.evaluate(() => window.kxStreamASR.text());
  // Each row holds what is said, whether it is final, and the whole text afterwards. An unfinished
  // text is replaced by the next result: "We" becomes "We left.". The space depends on the
  // sentence before, so "后来" gets one after "We left.", but "我们" gets none after "后来晴了。".
  for (const [said, final, all] of [
    ['It rained.', true, 'It rained.'],
    ['We', false, 'It rained. We'],
    ['We left.', true, 'It rained. We left.'],
    ['后来', false, 'It rained. We left. 后来'],
    ['后来晴了。', true, 'It rained. We left. 后来晴了。'],
    ['我们', false, 'It rained. We left. 后来晴了。我们'],
  ] as const) {
    await expect.poll(openSockets).toBe(1);
    speech.say({ type: 'result', text: said, final });
    await expect.poll(text).toBe(all);
  }
  await stop(page);
});

test('after a pause, captions lose no sentence of interpretation, and repeat none while their recogniser answers', async ({ page, person }) => {
  speech.tones = true;
  // Installed before the page opens, so that the page's timers follow `runFor`.
  await page.clock.install();
  await person.open();
  const text = () => page.evaluate(() => window.kxStreamASR.text());
  const interpret = (said: string) =>
    page.evaluate((words) => void window.kxStreamASR.acceptSourceFallback(words, words.endsWith('。')), said);
  // Both rounds hear the same words until the pause. In the first, the recogniser then answers
  // with "散会。", and the interpretation's "下周一，上午九点。" stays out. In the second it is silent, so
  // that sentence is put in before "散会。".
  for (const [answers, all] of [[true, '下周一。散会。'], [false, '下周一。下周一，上午九点。散会。']] as const) {
    await start(page);
    await expect.poll(openSockets).toBe(1);
    await interpret('下周一上午九点');
    speech.say({ type: 'result', text: '下周一。', final: true });
    await expect.poll(text).toBe('下周一。');
    await interpret('下周一，上午九点。');
    await page.clock.runFor(5000);
    await interpret('散');
    // After the pause, even an unfinished word of interpretation is shown.
    expect(await text()).toBe('下周一。散');
    if (answers) speech.say({ type: 'result', text: '散会。', final: true });
    if (answers) await expect.poll(text).toBe('下周一。散会。');
    await interpret('散会。');
    expect(await text()).toBe(all);
    // Not awaited yet: the clock first moves on, so that timers due during the stop can fire.
    const stopped = stop(page);
    await page.clock.runFor(3000);
    await stopped;
    // Otherwise the next round could take the old connection for its own.
    await expect.poll(openSockets).toBe(0);
  }
});

test('captions that are stopped while they start leave no microphone, audio context or connection open', async ({ page, person }) => {
  const open = await watchAudio(page);
  await person.open();
  // The waits let the stop fall into different stages of the start. With 0, it follows in the same
  // task.
  for (const wait of [0, 1, 3, 8, 20, 50, 120, 400]) {
    await page.evaluate(async (ms) => {
      void window.kxStreamASR.start();
      if (ms) await new Promise((resolve) => setTimeout(resolve, ms));
      await window.kxStreamASR.stop();
    }, wait);
    await expect.poll(open, `stopped after ${wait} ms`).toEqual({ tracks: 0, contexts: 0 });
  }
  await expect.poll(openSockets).toBe(0);
});

test('captions that start again right after a stop do not contain the last words from before', async ({ page, person }) => {
  await person.open();
  await start(page);
  await expect.poll(() => page.evaluate(() => window.kxStreamASR.text())).not.toBe('');
  // The next connection recognises nothing by itself, however long the end of this one takes.
  speech.tones = true;
  // Both calls are made within one script, since a round trip to the test would leave a gap
  // between them. The text is read after the old stop has ended, so late words would show up in
  // it.
  const [first, second] = await page.evaluate(async () => {
    const stopped = window.kxStreamASR.stop();
    await window.kxStreamASR.start();
    return [await stopped, window.kxStreamASR.text()];
  });
  // Without words from before, an empty second text would prove nothing.
  expect(first).not.toBe('');
  expect(second).toBe('');
  await stop(page);
});

test('captions that the service refuses show a notice and return later, while the recording goes on', async ({ page, person, site }) => {
  await person.open();
  // Two connections are refused, so the notice appears first and the captions come with a later
  // attempt.
  site.service.faults.add({ path: 'records/asr-stream', times: 2 });
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  const words = page.locator('#kxStreamText');
  await expect(words).toContainText('实时字幕暂不可用，录音结束后会完整转写');
  await expect(words).toContainText('这是本地服务的示例转写', { timeout: 15_000 });
  site.service.faults.add({ path: 'records/asr-stream' });
  // Listens before the drop, or a quick new connection could be missed.
  const again = page.waitForEvent('websocket');
  dropSockets();
  await again;
  await page.getByRole('button', { name: '完成' }).first().tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('after a touch on the unfinished sentence, captions go on following the newest words', async ({ page, person, context }) => {
  speech.tones = true;
  await person.open();
  await record(page, 1);
  await expect.poll(openSockets).toBe(1);
  // 540 characters overfill the pane, so that it has to scroll.
  speech.say({ type: 'result', text: '上周的事都做完了。'.repeat(60), final: true });
  speech.say({ type: 'result', text: '下周', final: false });
  const unfinished = page.locator('#kxStreamText .partial');
  await expect(unfinished).toBeInViewport();
  const { x, y } = (await unfinished.boundingBox())!;
  // A plain tap would start and end at once. The protocol session can keep the finger down while
  // the captions change.
  const finger = await context.newCDPSession(page);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 5, y: y + 5 }] });
  speech.say({ type: 'result', text: '下周一开会。', final: true });
  // The touched element must be gone before the finger lifts, so that the end of the touch belongs
  // to a removed element.
  await expect(unfinished).toHaveCount(0);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  speech.say({ type: 'result', text: `${'先看上次的决定。'.repeat(20)}散会`, final: false });
  await expect(unfinished).toContainText('散会');
  const pane = page.locator('.kx-stream-src');
  // The distance to the lower end. It may be a fraction above 0, as `scrollTop` needn't be a whole
  // number.
  await expect.poll(() => pane.evaluate((it) => it.scrollHeight - it.scrollTop - it.clientHeight)).toBeLessThan(2);
});

test('after the browser has translated the page, captions go on growing, and a pause is shown', async ({ page, person }) => {
  speech.tones = true;
  await person.open();
  await record(page, 1);
  await expect.poll(openSockets).toBe(1);
  speech.say({ type: 'result', text: '下周一', final: false });
  const words = page.locator('#kxStreamText');
  await expect(words).toHaveText('下周一');
  // What a translator does to each text.
  await page.evaluate(() => {
    // A snapshot doesn't change while the loop replaces the nodes it lists.
    const texts = document.evaluate('//main//text()[normalize-space()]', document, null, XPathResult.ORDERED_NODE_SNAPSHOT_TYPE);
    for (let index = 0; index < texts.snapshotLength; index++) {
      const text = texts.snapshotItem(index) as Text;
      const translation = document.createElement('font');
      translation.append(document.createElement('font'));
      translation.firstElementChild!.textContent = `[en] ${text.data}`;
      // Text nodes that the page may still hold are now detached, and writing to them would change
      // nothing on the screen.
      text.replaceWith(translation);
    }
  });
  await expect(words).toHaveText('[en] 下周一');
  speech.say({ type: 'result', text: '下周一开会', final: false });
  await expect(words).toHaveText('下周一开会');
  await control(page, 'pause').tap();
  await expect(page.locator('.kx-s11-live-state')).toHaveText('已暂停');
  await expect(control(page, 'pause')).toHaveText('继续');
});

test('captions in the shell are made from the sound of the phone, not from that of the recording card', async ({ page, person }) => {
  await person.openInShell();
  await page.evaluate(() => window.kxStreamASR.start({ native: true }));
  const send = (source: string | undefined, byteCount: number) => page.evaluate(async ([from, bytes]) => {
    const pcmBase64 = btoa('\0'.repeat(bytes));
    for (let frame = 0; frame < 20; frame++) {
      window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail: { pcmBase64, source: from, sampleRate: 16_000 } }));
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  }, [source, byteCount] as const);
  const text = () => page.evaluate(() => window.kxStreamASR.text());
  // These frames must give no text. The later ones without a source do give some, which shows that
  // the captions were running.
  await send('pen', 3200);
  await settle(page);
  expect(await text()).toBe('');
  // An odd number of bytes, so a frame can't be divided into two-byte samples without a rest.
  await send(undefined, 3201);
  await expect.poll(text).not.toBe('');
});
