/*
 * Plays spoken conversations against a simulated speech service in a real page, and checks what
 * the page shows, what it stores on the device and which records the service ends up with. Most
 * scenarios first write settings to the shared speech object, give the page a voice, open it, and
 * then hold and release keys through the handles of openConversation. Settings, voice and page
 * scripts come before the page opens, since the page would otherwise start without them. Faults
 * such as dropped sockets, reloads or a lost microphone are then placed at chosen moments. Results
 * that arrive later are polled for, not read once.
 */
import type { Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { sentenceOf } from '../local/service/tones';
import { translationsOf } from './archived-talks';
import { expect, test } from './site';
import { countSounds } from './sound';
import { talkCopied } from './talk-copy';
import { settle } from './timing';
import { giveVoice, reachWord, speak } from './voice';

// The tests write their settings to one module-level object, which outlives a test. The hook also
// runs after a failed test, so it can't be replaced by a call at the end of each test body.
test.afterEach(() => speech.calm());

type Side = 'me' | 'them';
/**
 * The language in which each side's words are expected: sentenceOf gets it to build the text that
 * a bubble must show.
 */
const languageOf = { me: 'zh', them: 'en' };

/**
 * Goes from the opened page to the conversation screen and returns the gestures for it. There is
 * one simulated finger: press or touch puts it down, slideUp moves it, and release lifts it
 * wherever it is. The caller has to pair them, as nothing here lifts the finger by itself.
 */
async function openConversation(page: Page) {
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '对话翻译' }).tap();
  await expect(page.locator('.od-hkeys')).toBeVisible();
  // Playwright's own tap presses and releases in one call. Raw touch events through the DevTools
  // protocol keep the two apart, so that a key can stay held while the test speaks or cuts
  // connections.
  const touches = await page.context().newCDPSession(page);
  const touch = async (selector: string) => {
    // The finger lands in the middle of the element: a box at x 20 with width 100 is touched at x
    // 70. An element that isn't visible has no box, and the destructuring then throws.
    const { x, y, width, height } = (await page.locator(selector).boundingBox())!;
    await touches.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + width / 2, y: y + height / 2 }] });
  };
  const press = (side: Side) => touch(`[data-hk=${side}]`);
  return {
    touch,
    press,
    /** Holds the user's own key, and says three words once the microphone is open. The key stays held. */
    async begin() {
      await press('me');
      await expect(page.locator('.hears')).toBeVisible();
      await speak(page, [1, 2, 3]);
    },
    // The protocol wants an empty list of points for the end of a touch, so the call needs no
    // knowledge of which key was held.
    release: () => touches.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }),
    async slideUp() {
      // A fixed point in the viewport, away from the keys. The finger is still down afterwards,
      // and a cancelled turn ends only with the release that follows.
      await touches.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [{ x: 100, y: 400 }] });
    },
  };
}

/**
 * Counts the audio that the service has to receive: all that the microphone delivers while a key is held, and after its
 * release until an empty frame marks the end.
 */
async function countFrames(page: Page) {
  // An init script runs before the page's own scripts, but only in documents that are loaded
  // later. So countFrames has to be called before the page is opened, and a reload would start the
  // counts from zero.
  await page.addInitScript(() => {
    const counts = { held: 0, samples: 0 };
    let holding = false;
    // On a busy machine, a key is released again before the microphone has delivered what belongs to the release before.
    let endings = 0;
    // Listening on the window in the capture phase sets the flag before a handler on the key
    // itself runs. Audio that such a handler sets off is therefore counted from its first frame.
    addEventListener('pointerdown', ({ target }) => (holding = Boolean((target as Element).closest('.od-hkey'))), true);
    addEventListener('pointerup', () => {
      if (holding) endings++;
      holding = false;
    }, true);
    // The superclass is read before the assignment takes effect, so the new class extends the
    // browser's own one and not itself. Page code that creates a node afterwards gets the counting
    // version.
    window.AudioWorkletNode = class extends AudioWorkletNode {
      constructor(context: BaseAudioContext, name: string) {
        super(context, name);
        // An additional listener leaves the page's own message handler in place, so the audio
        // reaches the page as usual while it is counted here.
        this.port.addEventListener('message', ({ data }: MessageEvent<Float32Array>) => {
          // Example: two quick releases raise endings to 2. Frames still count after the first
          // empty frame lowers it to 1, and stop counting when the second brings it to 0, unless a
          // key is held again. The empty frame itself adds nothing to held or samples.
          if (holding || endings > 0) {
            if (data.length > 0) counts.held++;
            counts.samples += data.length;
          }
          if (data.length === 0) endings--;
        });
      }
    };
    Object.assign(window, { counts });
  });
  // The counts live in the page, so the caller gets a function that fetches their current state
  // instead of a number that would be out of date.
  return () => page.evaluate(() => (window as unknown as { counts: { held: number; samples: number } }).counts);
}

test('holding a key moves nothing under the finger, even on the smallest phones', async ({ page, person }) => {
  await page.setViewportSize({ width: 320, height: 640 });
  await person.open();
  const { press, release } = await openConversation(page);
  const keys = page.locator('.od-hkeys');
  // Measured before the press, and again only when the listening text is visible. Measuring right
  // after the press could miss a shift that this text causes.
  const place = await keys.boundingBox();
  await press('them');
  await expect(keys).toContainText('Listening · Release to translate');
  expect(await keys.boundingBox()).toEqual(place);
  await release();
});

test('fifty quick changes of speaker on a slow connection lose no audio and no word', async ({ page, person }) => {
  test.setTimeout(180_000);
  Object.assign(speech, { tones: true, openingMs: 800, finalMs: 200, keeps: true });
  await giveVoice(page);
  const captured = await countFrames(page);
  await person.open();
  const { press, release } = await openConversation(page);
  const said: string[] = [];
  for (let turn = 0; turn < 50; turn++) {
    const side = turn % 2 ? 'them' : 'me';
    // Two words per turn, kept within 0 to 11 by the remainder: turn 0 says 0 and 3 in Chinese,
    // turn 11 says 11 and 2 in English. Neighbouring turns differ, so a lost or swapped turn shows
    // up in the comparison.
    const words = [turn % 12, (turn + 3) % 12];
    said.push(sentenceOf(words, languageOf[side]));
    await press(side);
    // Only the first turn waits for the microphone. The later ones press, speak and release
    // without a pause for the service, which makes the changes of speaker quick.
    if (turn === 0) await expect(page.locator('.hears')).toBeVisible();
    await speak(page, words);
    await release();
  }
  // allTextContents reads once and doesn't retry, so all fifty bubbles have to be finished before
  // the texts are compared.
  await expect(page.locator('.od-bub:not(.live)')).toHaveCount(50);
  expect(await page.locator('.od-bub .src').allTextContents()).toEqual(said);
  const { held, samples } = await captured();
  // Joins what all connections received, since the turns may be spread over several of them.
  const frames = speech.heard.flatMap((connection) => connection.frames);
  expect(frames.length).toBe(held);
  // A received frame has two units of length per sample: 320 samples arrive with length 640.
  // Together with the number of frames, the exact sum catches lost, doubled and shortened audio.
  expect(frames.reduce((sum, { length }) => sum + length / 2, 0)).toBe(samples);
});

test('a conversation with ten lost connections is shown and saved with every word once', async ({ page, person, site }) => {
  test.setTimeout(180_000);
  Object.assign(speech, { tones: true, finalMs: 200 });
  await giveVoice(page);
  await person.open();
  const { press, release } = await openConversation(page);
  const said: string[] = [];
  for (let turn = 0; turn < 10; turn++) {
    const side = turn % 2 ? 'them' : 'me';
    // Six consecutive words that wrap after 11: turn 8 says 8, 9, 10, 11, 0, 1. As no word occurs
    // twice in a turn, a repetition after a reconnect can't pass for speech.
    const words = Array.from({ length: 6 }, (_, word) => (turn + word) % 12);
    said.push(sentenceOf(words, languageOf[side]));
    await press(side);
    if (turn === 0) await expect(page.locator('.hears')).toBeVisible();
    // The cut hits all connections. One that is cut twice after its last word counts as finished.
    await expect(page.locator('.od-bub:not(.live)')).toHaveCount(turn);
    // Not awaited yet, because the connections have to drop in the middle of the sentence. The
    // promise is awaited before the release; otherwise the key would go up while words are still
    // being spoken.
    const speaking = speak(page, words);
    await reachWord(page, 3);
    dropSockets();
    await speaking;
    await release();
  }
  await expect(page.locator('.od-bub:not(.live)')).toHaveCount(10, { timeout: 30_000 });
  expect(await page.locator('.od-bub .src').allTextContents()).toEqual(said);

  await page.getByRole('button', { name: '结束' }).tap();
  // The records are read once below, so the message that the conversation is archived has to
  // appear first.
  await expect(page.getByText('已自动存档')).toBeVisible();
  const [record] = site.service.shownRecords(person.phone);
  expect(record!.segments!.map(({ text }) => text)).toEqual(said);
  expect(record!.metadata!.source).toBe('conversation');
  expect(record!.summary).toContain(said[0]);
});

test('pressing the other key changes the speaker, though the first key is still held', async ({ page, person }) => {
  Object.assign(speech, { tones: true, finalMs: 100 });
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  // The mouse serves as a second pointer. The simulated finger stays on the first key, and release
  // lifts that finger without touching the mouse button.
  await page.locator('[data-hk=them]').hover();
  await page.mouse.down();
  await expect(page.locator('.them.hears')).toBeVisible();
  // The release of the first key must not end the new turn.
  await release();
  await speak(page, [4, 5, 6]);
  await page.mouse.up();
  // Reads the page's own list of turns, to check that each sentence belongs to the right speaker
  // as well as that its words are right.
  await expect.poll(() => page.evaluate(() => window.__odConv!.turns.map(({ dir, text }) => [dir, text.src]))).toEqual([
    ['me', sentenceOf([1, 2, 3], 'zh')],
    ['them', sentenceOf([4, 5, 6], 'en')],
  ]);
});

test('a connection that is cut after the last word doesn’t repeat that word', async ({ page, person }) => {
  Object.assign(speech, { tones: true, finalMs: 50, cutsAtEnd: true });
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  await release();
  // A plain string has to match the whole text, so a repeated last word would fail here. A second
  // finished bubble would fail too.
  await expect(page.locator('.od-bub:not(.live) .src')).toHaveText('一二三');
});

test('cancelled and too short turns are dropped; a turn that is interrupted by leaving the screen is saved', async ({
  page, person, site,
}) => {
  Object.assign(speech, { tones: true });
  await giveVoice(page);
  await person.open();
  const { begin, press, release, slideUp } = await openConversation(page);
  await begin();
  await slideUp();
  await expect(page.getByText('松开手指，取消发送')).toBeVisible();
  await release();
  await expect(page.getByText('已取消')).toBeVisible();
  // Sent one by one, press and release may be far apart on a busy machine.
  await page.locator('[data-hk=me]').tap();
  await expect(page.getByText('说话时间太短')).toBeVisible();
  // Checked after both attempts: neither the cancelled turn nor the short one may leave a bubble.
  await expect(page.locator('.od-bub')).toHaveCount(0);

  await press('them');
  await speak(page, [4, 5, 6]);
  // The finger is still on the key here, so leaving the screen is what ends the turn.
  await page.goBack();
  await expect.poll(openSockets).toBe(0);
  // The list covers all records shown for this person. One entry therefore also proves that the
  // two dropped turns weren't saved.
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['four five six']);
});

test('a keyboard holds the conversation keys; a screen reader taps them to begin and to end a turn', async ({ page, person }) => {
  Object.assign(speech, { tones: true });
  await giveVoice(page);
  await person.open();
  await openConversation(page);
  const mine = page.locator('[data-hk=me]');
  await mine.focus();
  await page.keyboard.down('Enter');
  await expect(page.locator('.hears')).toBeVisible();
  await speak(page, [1, 2, 3]);
  await page.keyboard.up('Enter');
  await expect(page.locator('.od-bub:not(.live) .src')).toHaveText(['一二三']);
  // A screen reader sends only clicks.
  const tap = (side: Side) => page.locator(`[data-hk=${side}]`).evaluate((key: HTMLElement) => key.click());
  await tap('them');
  await speak(page, [4, 5, 6]);
  // A tap on the other key ends one turn and begins the next.
  await tap('me');
  await speak(page, [7, 8, 9]);
  await tap('me');
  // An array has to match in number and order, which shows that the tap on the other key made two
  // separate turns.
  await expect(page.locator('.od-bub:not(.live) .src')).toHaveText(['一二三', 'four five six', '七八九']);
});

test('a correction whose translation failed can be tried again, even in a new sheet, and is saved with the conversation', async ({ page, person, site }) => {
  Object.assign(speech, { tones: true });
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  await release();
  const edit = page.getByRole('button', { name: '编辑重译' });
  await edit.tap();
  await page.getByRole('textbox', { name: '原文' }).fill('一二四');
  // The fault applies once: the first attempt fails with status 502, and the second gets through.
  site.service.faults.add({ path: 'translate/text', status: 502, times: 1 });
  const again = page.getByRole('button', { name: '重新翻译' });
  await again.tap();
  await expect(page.getByText('重译失败，请重试')).toBeVisible();
  await page.getByRole('button', { name: '关闭' }).tap();
  // The new sheet is not filled in again. The corrected text can appear in the bubble only if it
  // outlived the closing of the first sheet.
  await edit.tap();
  await again.tap();
  await expect(page.locator('.od-bub .src')).toHaveText('一二四');
  await page.goBack();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['一二四']);
});

test('a conversation ends with the languages that were spoken, though others have been chosen since', async ({ page, person, site }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  await release();
  // The languages change after the turn was spoken and before the conversation ends. The
  // statistics and the saved pair must still name Chinese and English, not German.
  await page.getByRole('button', { name: '切换语言' }).tap();
  await page.getByRole('dialog', { name: '我说' }).getByRole('button', { name: '中文' }).tap();
  await page.getByRole('dialog', { name: '对方说' }).getByText('Deutsch').tap();
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.locator('.od-stats')).toContainText('中↔EN');
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ metadata }) => metadata!.lang_pair)).toEqual(['zh:en']);
});

test('words that are recognized while the page is hidden are stored on the device', async ({ page, person }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  // A hidden page gets no frames.
  await page.evaluate(() => (window.requestAnimationFrame = () => 1));
  await release();
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toContain(sentenceOf([1, 2, 3], 'zh'));
});

/**
 * With 0 the final text comes without delay; with 60,000 it is still outstanding at the reload.
 * The loop registers one test for each entry, and the word from the entry keeps their titles
 * apart.
 */
const SENTENCES = [['a finished', 0], ['an unfinished', 60_000]] as const;
for (const [which, finalMs] of SENTENCES) test(`a reload while a key is held loses no word of ${which} sentence`, async ({
  page, person, site,
}) => {
  Object.assign(speech, { tones: true, finalMs });
  await giveVoice(page);
  await person.open();
  const { begin } = await openConversation(page);
  await begin();
  // The reload may come only when the words are on the device, as it discards whatever the page
  // holds in memory alone.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toContain('一二三');
  // A busy page stores the audio too, and waits for its final text after the reload.
  speech.finalMs = 0;
  await page.reload();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['一二三']);
});

test('a sentence that wasn’t translated to its end before a reload is translated after it', async ({ page, person, site }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { press } = await openConversation(page);
  await press('them');
  await expect(page.locator('.hears')).toBeVisible();
  await expect.poll(openSockets).toBe(1);
  speech.say({ type: 'subtitle.source', text: 'not today', isFinal: true });
  // This translation isn't marked as final, while its source is. That is the state to recover
  // from: after the reload, the partial text must give way to a translation of the whole sentence,
  // here with the prefix [zh].
  speech.say({ type: 'subtitle.translation', text: '今天' });
  await expect(page.locator('.od-bub .dst')).toHaveText('今天');
  await page.reload();
  await expect.poll(() => translationsOf(site, person)).toEqual([[['not today', '[zh] not today']]]);

  // The same interruption on the other screen. The record of the first half still exists, so the
  // check below looks for one matching entry instead of comparing the whole list.
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.locator('.od-ears')).toBeVisible();
  await expect.poll(openSockets).toBe(1);
  speech.say({ type: 'subtitle.source', text: 'not tomorrow', isFinal: true });
  speech.say({ type: 'subtitle.translation', text: '明天' });
  await expect(page.locator('#od-ls-live .dst')).toHaveText('明天');
  await page.reload();
  await expect.poll(() => translationsOf(site, person)).toContainEqual([['not tomorrow', '[zh] not tomorrow']]);
});

test('a translation that a long press shows to the other person stays there until it is tapped; a slow tap on a button shows none', async ({
  page, person,
}) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { begin, release, touch } = await openConversation(page);
  await begin();
  await release();
  await touch('.od-bub:not(.live) .dst');
  const card = page.getByRole('dialog', { name: '给对方看' });
  await expect(card).toContainText('one two three');
  // The card opened while the finger was down. Lifting it must not close the card: the tap below
  // would then find nothing to hit.
  await release();
  await settle(page);
  await card.tap();
  await expect(card).toHaveCount(0);

  await touch('[aria-label=编辑重译]');
  // Holds the button for 700 ms, so that the touch is slow. The button must still open its own
  // sheet, and the card must stay away.
  await page.waitForTimeout(700);
  await release();
  await expect(page.getByRole('dialog', { name: '编辑原文重译' })).toBeVisible();
  await expect(card).toHaveCount(0);
});

test('cancelling a turn deletes its copy on the device', async ({ page, person }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { begin, release, slideUp } = await openConversation(page);
  const storedTalks = () => page.evaluate(() => localStorage.getItem('od_talk_unsaved'));
  await begin();
  // Without this wait, the check for null at the end could pass simply because nothing had been
  // stored yet.
  await expect.poll(storedTalks).toContain('一二三');
  await slideUp();
  await release();
  await expect.poll(storedTalks).toBeNull();
});

test('speech that never reached the service is recognized after a reload', async ({ page, person, site }) => {
  // At 60 seconds, the connection isn't expected to open before the reload, so the words must be
  // recovered from the audio that the page kept.
  Object.assign(speech, { tones: true, openingMs: 60_000 });
  await giveVoice(page);
  await page.clock.install();
  await person.open();
  const { begin, press, release } = await openConversation(page);
  await begin();
  await release();
  await press('them');
  await speak(page, [4, 5, 6]);
  await release();
  // The audio has to be copied before the reload, which empties the page's memory. The delay is
  // then set to 0, so that the reloaded page reaches the service at once.
  await talkCopied(page);
  speech.openingMs = 0;
  await page.reload();
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments!.map(({ text }) => text)))
    .toEqual([['一二三', 'four five six']]);
});

test('a turn whose middle was cut off from its translation is translated as a whole after a reload, into its own language', async ({
  page, person, site,
}) => {
  speech.tones = true;
  await giveVoice(page);
  await page.clock.install();
  await person.open();
  const { press, release } = await openConversation(page);
  await press('them');
  await expect(page.locator('.hears')).toBeVisible();
  await expect.poll(openSockets).toBe(1);
  speech.say({ type: 'subtitle.source', text: 'not today', isFinal: true });
  await expect(page.locator('.od-bub .src')).toHaveText('not today');
  // Set before the sockets drop, so that the connection that replaces them is already a slow one.
  // The words 4, 5 and 6 then stay without text until the reload.
  speech.openingMs = 60_000;
  dropSockets();
  await speak(page, [4, 5, 6]);
  await release();
  await page.getByRole('button', { name: '切换语言' }).tap();
  // The user's own language becomes Japanese after the turn. The expected translation still
  // carries [zh], the language that applied when the turn was spoken.
  await page.getByRole('dialog', { name: '我说' }).getByText('日本語', { exact: true }).tap();
  await expect(page.getByRole('dialog', { name: '对方说' })).toBeVisible();
  await talkCopied(page);
  speech.openingMs = 0;
  await page.reload();
  await expect
    .poll(() => translationsOf(site, person))
    .toEqual([[['not today four five six', '[zh] not today four five six']]]);
});

test('speech on a slow connection is reported as delayed, not as unrecognized', async ({ page, person, site }) => {
  Object.assign(speech, { tones: true, openingMs: 60_000 });
  await giveVoice(page);
  await page.clock.install();
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  await release();
  // After two seconds without any text, the page says why.
  await page.clock.runFor(2500);
  await expect(page.getByText('正在重连')).toBeVisible();
  // An ended conversation waits for these words, without keys to speak.
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.locator('.od-hdock:not(:has(.od-hkey))')).toBeVisible();
  // The page replaces a connection that doesn't open within 15 seconds.
  speech.openingMs = 0;
  // The delay is already 0 when the clock passes the limit, so the replacement opens and delivers
  // the words. In the other order, it would be as slow as the first.
  await page.clock.runFor(16_000);
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['一二三']);
});

test('who speaks before the microphone is open is asked to speak again', async ({ page, person }) => {
  await person.open();
  // A promise that never settles keeps the microphone in the state of being opened for the whole
  // test.
  await page.evaluate(() => (navigator.mediaDevices.getUserMedia = () => new Promise(() => undefined)));
  const { press, release } = await openConversation(page);
  await press('me');
  // Long enough that the turn isn't rejected as too short, which has a different message.
  await page.waitForTimeout(600);
  await release();
  await expect(page.getByText('未识别到这句话')).toBeVisible();
});

/**
 * The flag decides how the microphone behaves after the call: true makes a new request fail, false
 * leaves it pending for good, so that the key is released while the page still waits.
 */
const CALLS = [['', true], [', also when the key is released before the microphone is back', false]] as const;
for (const [when, isRefused] of CALLS) test(`a phone call that takes the microphone leaves the words before it${when}`, async ({
  page, person,
}) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  await page.evaluate((refuses) => {
    const ask = navigator.mediaDevices.getUserMedia;
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      addEventListener('phone-call', () => {
        // Replaced before the tracks report their end, because a page that reacts to the event by
        // asking at once must already meet the new behaviour.
        navigator.mediaDevices.getUserMedia = () => (refuses ? Promise.reject(new Error('in use')) : new Promise(() => {}));
        for (const track of stream.getTracks()) track.dispatchEvent(new Event('ended'));
      });
      return stream;
    };
  }, isRefused);
  const { begin, release } = await openConversation(page);
  await begin();
  await expect(page.locator('.od-bub .src')).toHaveText('一二三');
  await page.evaluate(() => dispatchEvent(new Event('phone-call')));
  if (isRefused) await expect(page.getByText('需要麦克风权限才能对话')).toBeVisible();
  else await release();
  await expect(page.locator('.od-bub:not(.live) .src')).toHaveText('一二三');
});

test('a conversation that is left before the service answers is saved with its last words', async ({ page, person, site }) => {
  Object.assign(speech, { tones: true, openingMs: 2500 });
  await giveVoice(page);
  await person.open();
  const { begin } = await openConversation(page);
  await begin();
  await page.goBack();
  // The message marks the save as done, so the records can be read once without polling.
  await expect(page.getByText('已存纪要')).toBeVisible();
  expect(site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['一二三']);
});

test('while the voice of a translation is fetched again, its button shows a spinner', async ({ page, person, site }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  await release();
  await expect(page.locator('.rpl.playing')).toBeVisible();
  const again = page.getByRole('button', { name: '重播译文' });
  await expect(again).toBeVisible();
  // Added after the first playback, so that the delay hits the repeated request and leaves the
  // spinner visible for three seconds.
  site.service.faults.add({ path: 'translate/tts', delayMs: 3000 });
  await again.tap();
  await expect(page.locator('.rpl.playing.od-making')).toBeVisible();
});

test('a translation that is spoken in two parts can be stopped during the second', async ({ page, person }) => {
  Object.assign(speech, { tones: true, finalMs: 1500 });
  await giveVoice(page);
  // The route takes one length per request: the first part is short, the second long enough to be
  // stopped while it plays. An empty list means that both parts were requested.
  const lengths = [2, 60];
  await page.route('**/translate/tts', (route) => route.fulfill({ contentType: 'audio/wav', body: silence(lengths.shift()!) }));
  const sounds = await countSounds(page);
  await person.open();
  const { begin, release } = await openConversation(page);
  await begin();
  // A finished sentence arrives while the key is still held, and the rest of the turn follows
  // after the release. This splits the spoken translation in two.
  speech.say({ type: 'subtitle.source', text: '早。', isFinal: true });
  speech.say({ type: 'subtitle.translation', text: 'Morning.', isFinal: true });
  await release();
  await expect.poll(() => lengths).toHaveLength(0);
  await expect.poll(sounds).toBe(1);
  await page.getByRole('button', { name: '停止播报' }).tap();
  await expect.poll(sounds).toBe(0);
});

test('the late end of one conversation doesn’t stop the spoken translation of the next', async ({ page, person, site }) => {
  Object.assign(speech, { tones: true, finalMs: 60_000, keeps: true });
  await giveVoice(page);
  // Long enough to be still playing at the end of the test.
  await page.route('**/translate/tts', (route) => route.fulfill({ contentType: 'audio/wav', body: silence(10) }));
  await person.open();
  const first = await openConversation(page);
  await first.begin();
  await first.release();
  await page.goBack();
  // The delay may change only when the service has received the whole first conversation. Its
  // final texts then stay outstanding, while the second conversation gets its own without delay.
  await expect.poll(() => speech.heard.at(-1)!.finished).toBe(true);
  speech.finalMs = 0;
  const second = await openConversation(page);
  await second.begin();
  await second.release();
  const speaks = page.locator('.rpl.playing');
  await expect(speaks).toBeVisible();
  // Still no record, which proves that the first conversation hasn't ended yet although the second
  // is already being spoken aloud.
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  // Only the first conversation still waits for its final texts.
  await expect.poll(openSockets).toBe(1);
  speech.say({ type: 'subtitle.source', text: '一二三', isFinal: true });
  speech.say({ type: 'subtitle.translation', text: 'one two three', isFinal: true });
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  // Gives the page time to react to the late end, so that a voice stopped by it would be noticed
  // below.
  await settle(page);
  await expect(speaks).toBeVisible();
});
