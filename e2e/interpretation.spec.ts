/*
 * Records speech with live interpretation switched on and checks that failures and changes on the
 * way lose no words. The tests set up one shared `speech` object, which stands for the recognition
 * at the service, and give the page a voice before it is opened. Numbers are spoken as English
 * words and come back as Chinese numerals, so a gap would show at once. Speaking has to wait for
 * captionsHear, and `speech` is reset after each test because the next one uses the same object.
 */
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { expect, test } from './site';
import { giveVoice, keepSilent, reachWord, speak } from './voice';

test.afterEach(() => speech.calm());

/** Captions begin a moment after the recording: earlier words would be missing. */
const captionsHear = () => expect.poll(() => speech.heard.some(({ frames }) => frames.length > 0)).toBe(true);

test('a failure of live interpretation costs a recording neither transcript nor sound', async ({ page, person, site }) => {
  test.setTimeout(120_000);
  Object.assign(speech, { tones: true, finalMs: 100, keeps: true });
  await giveVoice(page);
  await person.open();
  // Makes one recording of seven words. It runs first without interpretation and then with an
  // interpretation that fails, so that the two transcripts can be compared.
  const record = async (interpreted: boolean) => {
    // Forgets the frames of the previous recording. Otherwise captionsHear would be satisfied at
    // once and the first words might be spoken too early.
    speech.heard = [];
    await page.getByRole('button', { name: '开始录音' }).first().tap();
    if (interpreted) {
      await page.getByRole('button', { name: '同传 · 关' }).tap();
      await page.getByRole('button', { name: '中文' }).tap();
      await expect(page.getByRole('button', { name: '同传 · 中文' })).toBeVisible();
    } else {
      await expect(page.getByRole('button', { name: '同传 · 关' })).toBeVisible();
    }
    await captionsHear();
    await speak(page, [1, 2, 3, 4]);
    await keepSilent(page, 800);
    await speak(page, [5, 6, 7]);
    if (interpreted) {
      await expect(page.locator('.kx-stream-trg')).toHaveText('一二三四五六七');
      // The failure comes after the seven words have been translated. The page has to remove the
      // translation but go on recording, even though the sockets are then cut too.
      speech.say({ type: 'error', message: 'overloaded' });
      await expect(page.getByText('同传暂不可用，已恢复纯转写')).toBeVisible();
      await expect(page.locator('.kx-stream-trg')).toHaveCount(0);
      dropSockets();
    }
    await keepSilent(page, 1000);
    await page.getByRole('button', { name: '完成' }).first().tap();
    await expect(page.locator('.kx-ast-chip')).toHaveCount(0);
  };
  await record(false);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await record(true);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
  // Spaces are left out, since the comparison is about the words and not about how the pieces were
  // joined.
  const words = () => site.service.shownRecords(person.phone).map(({ transcript }) => transcript?.replace(/ /g, ''));
  await expect.poll(words).toEqual(['onetwothreefourfivesixseven', 'onetwothreefourfivesixseven']);
  for (const { metadata } of site.service.shownRecords(person.phone)) expect(metadata!.audio_path).toBeTruthy();
  // Polled, because connections may take a moment to close after the recordings have ended.
  await expect.poll(openSockets).toBe(0);
});

test('a change of the target language in the middle of a sentence loses no word', async ({ page, person }) => {
  Object.assign(speech, { tones: true, finalMs: 1500, keeps: true });
  await giveVoice(page);
  await person.open();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.getByRole('button', { name: '同传 · 关' }).tap();
  await page.getByRole('button', { name: '中文' }).tap();
  await captionsHear();
  await speak(page, [1, 2, 3, 4]);
  await expect(page.locator('.kx-stream-trg .final')).toHaveText('一二三四');
  // Opens the menu before the sentence starts, so that a single tap is enough to change the
  // language in the middle of it.
  await page.getByRole('button', { name: /同传 · / }).tap();
  // Not awaited yet: the tap below has to happen while these words are still being spoken.
  const speaking = speak(page, [5, 6, 7, 8, 9]);
  await reachWord(page, 3);
  await page.getByRole('button', { name: 'English' }).tap();
  await speaking;
  // The finished sentence stays Chinese. The interrupted one appears in English from its first
  // word, including what was said before the tap.
  await expect(page.locator('.kx-stream-trg')).toHaveText('一二三四five six seven eight nine');
  await expect(page.locator('.kx-stream-trg')).toHaveAttribute('lang', 'en');
});

test('a loss of the captions’ connection alone costs no sentence, for interpretation hears them too', async ({ page, person }) => {
  Object.assign(speech, { tones: true, finalMs: 100, keeps: true });
  await giveVoice(page);
  // Does nothing until the page has connected; the route below then puts the real function in its
  // place.
  let cut = () => Promise.resolve();
  await page.routeWebSocket(/asr-stream/, (line) => {
    // Once the captions' recogniser has heard something, further connections for captions are
    // closed straight away. So after the cut the captions can't return, and the later words must
    // come by way of interpretation.
    if (speech.heard.some(({ path, frames }) => path === 'records/asr-stream' && frames.length > 0)) return void line.close();
    line.connectToServer();
    cut = () => line.close();
  });
  await person.open();
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await page.getByRole('button', { name: '同传 · 关' }).tap();
  await page.getByRole('button', { name: '中文' }).tap();
  await captionsHear();
  await speak(page, [1, 2]);
  // Waits for both words before the cut, so that none is still under way on the connection that is
  // lost.
  await expect(page.locator('.kx-stream-src')).toHaveText('one two');
  await cut();
  // The first sentences come while the captions still wait for their own recogniser.
  for (const words of [[3, 4], [5, 6], [7, 8]]) {
    await speak(page, words);
    await keepSilent(page, 1500);
  }
  await expect(page.locator('.kx-stream-src')).toHaveText('one two three four five six seven eight');
});
