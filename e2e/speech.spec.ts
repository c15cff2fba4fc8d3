/*
 * Speaks five sentences into the simulated microphone, drops the connection within each, and
 * compares the captions with what was said. The settings in `speech` outlive a test, so `calm`
 * follows each one.
 */
import { dropSockets, speech } from '../local/service/sockets';
import { sentenceOf } from '../local/service/tones';
import { expect, test } from './site';
import { giveVoice, keepSilent, reachWord, speak } from './voice';

test.afterEach(() => speech.calm());

test('captions neither lose nor repeat a word when a slow connection breaks in mid-sentence', async ({ page, person }) => {
  test.setTimeout(60_000);
  Object.assign(speech, { tones: true, openingMs: 800, finalMs: 200 });
  await giveVoice(page);
  await person.open();
  await page.evaluate(() => window.kxStreamASR.start());
  const said: number[] = [];
  for (let sentence = 0; sentence < 5; sentence++) {
    // Each sentence starts with the word that ended the one before: 0 to 5, 5 to 10, then 10, 11,
    // 0, 1, 2, 3.
    const words = Array.from({ length: 6 }, (_, word) => (sentence * 5 + word) % 12);
    said.push(...words);
    // Not awaited yet: the sockets have to drop while the sentence is still being spoken.
    const speaking = speak(page, words);
    await reachWord(page, 3);
    dropSockets();
    await speaking;
    await keepSilent(page, 800);
  }
  await expect
    .poll(() => page.evaluate(() => window.kxStreamASR.text().replace(/ /g, '')), { timeout: 15_000 })
    .toBe(sentenceOf(said, 'en').replace(/ /g, ''));
  await page.evaluate(() => window.kxStreamASR.stop());
});
