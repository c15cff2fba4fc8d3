import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { sentenceOf } from '../local/service/tones';
import { expect, test } from './site';
import { giveVoice } from './voice';

test.afterEach(() => speech.calm());

/** The whole two hours take four minutes; the first quarter of an hour shows nearly as much. */
const HOURS = Number(process.env.LECTURE_HOURS ?? 0.25);
const SPEED = 60;
const RATE = 16_000;
const WORD_SEC = 0.3;
/** Ten words and a pause. */
const SENTENCE_SEC = 4;

test('a long lecture with a cut every five minutes keeps every word once, and the memory stays flat', async ({ page, person, site }) => {
  test.setTimeout(900_000);
  Object.assign(speech, { tones: true });
  await giveVoice(page);
  // The microphone's place is taken by a speaker who talks much faster than people do.
  await page.addInitScript(() => {
    window.AudioWorkletNode = class extends AudioWorkletNode {
      constructor(context: BaseAudioContext, name: string) {
        super(context, name);
        Object.assign(window, { hear: (samples: Float32Array) => this.port.onmessage?.(new MessageEvent('message', { data: samples })) });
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
    await devtools.send('HeapProfiler.collectGarbage');
    return (await devtools.send('Runtime.getHeapUsage')).usedSize / 1_048_576;
  };
  const sentences = (HOURS * 3600) / SENTENCE_SEC;
  const said = Array.from({ length: sentences }, (_, sentence) => Array.from({ length: 10 }, (_, word) => (sentence + word) % 12));
  const sizes: number[] = [];
  for (let at = 0; at < sentences; at += 75) {
    setTimeout(dropSockets, 1500);
    await page.evaluate(async ({ part, RATE, WORD_SEC, SENTENCE_SEC, SPEED }) => {
      const hear = (window as unknown as { hear(samples: Float32Array): void }).hear;
      for (const [sentence, words] of part.entries()) {
        const samples = new Float32Array(SENTENCE_SEC * RATE);
        words.forEach((word, index) => {
          const start = Math.round(index * WORD_SEC * RATE);
          const step = (2 * Math.PI * (500 + word * 200)) / RATE;
          for (let sample = 0; sample < (WORD_SEC - 0.1) * RATE; sample++) samples[start + sample] = 0.4 * Math.sin(sample * step);
        });
        // The sentence that is cut takes its time, as the way back to the service does.
        const speed = sentence === 0 ? 1 : SPEED;
        for (let frame = 0; frame < samples.length; frame += 1600) {
          hear(samples.slice(frame, frame + 1600));
          if (speed === 1) await new Promise((resolve) => setTimeout(resolve, 100));
        }
        if (speed > 1) await new Promise((resolve) => setTimeout(resolve, (SENTENCE_SEC * 1000) / speed));
      }
    }, { part: said.slice(at, at + 75), RATE, WORD_SEC, SENTENCE_SEC, SPEED });
    sizes.push(await memory());
  }
  await page.waitForTimeout(2000);
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('已自动存档')).toBeVisible();
  const [record] = site.service.shownRecords(person.phone);
  const heard = record!.segments!.map(({ text }) => text).join(' ').split(' ');
  expect(heard).toEqual(said.flatMap((words) => sentenceOf(words, 'en').split(' ')));
  expect(record!.segments!.map(({ trans }) => trans).join('')).toBe(said.map((words) => sentenceOf(words, 'zh')).join(''));
  expect(sizes.at(-1)! - sizes[0]!).toBeLessThan(6);
  await expect.poll(openSockets).toBe(0);
});
