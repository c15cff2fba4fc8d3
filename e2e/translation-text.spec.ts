/*
 * Playwright tests of translating typed, pasted and spoken text, from the field on the home screen
 * (`#od-home-text`) to the text screen with its own field, result and history. A text goes to
 * `translate/text` after a pause or at the press of a key, and the local service answers with the
 * target's code before the text, as in `[en] 你好`, so one comparison checks both language and
 * source. To make a reply late, a test adds a fault that waits for a `gate`, awaits its `hit`,
 * changes something on the page and then opens the gate. Dictation is steered through the shared
 * `speech` object, and requests are counted as differences in `site.service.log`.
 */
import type { Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { openSockets, speech } from '../local/service/sockets';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { countSounds } from './sound';
import { answerTo, gate, settle, watchRequests } from './timing';
import { giveVoice, keepSilent, speak } from './voice';

// A hook runs after a failed test, too, which a last line in each test wouldn't: several tests
// change `speech`, and the next one uses the same object.
test.afterEach(() => speech.calm());

const openTab = async (page: Page) => page.locator('.phone-bottombar [data-proto-go=talk]').tap();

/** Chooses the language into which Chinese is translated. */
async function chooseTarget(page: Page, language: string) {
  // The pattern leaves the target open but needs 中文 as the current source, so this can't be called
  // after 自动检测 was chosen. The source is asked first, and has to be answered even if it stays the
  // same, before the dialog for the target comes.
  await page.getByRole('button', { name: /^语言：中文/ }).tap();
  await page.getByRole('dialog', { name: '原文语言' }).getByText('中文').tap();
  await page.getByRole('dialog', { name: '目标语言' }).getByText(language).tap();
}

test('typed text is translated after a pause, and survives reloads and failures', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await openTab(page);
  await page.locator('#od-home-text').fill('你好');
  // Neither another tab nor a reload loses the text.
  await page.locator('[data-proto-go=rec]').first().tap();
  await page.reload();
  await openTab(page);
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  const result = page.locator('#od-tt-dst');
  await expect(result).toHaveText('[en] 你好');

  // The log may hold earlier requests, so the test compares two counts instead of expecting a
  // total.
  const asked = () => site.service.log.filter(({ path }) => path === 'translate/text').length;
  const before = asked();
  // The page's clock stands still: on a busy machine, the time between two letters could count as a pause.
  await page.clock.pauseAt(Date.now() + 10_000);
  await page.locator('#od-tt-in').pressSequentially(' 世界 ', { delay: 60 });
  await page.clock.resume();
  await expect(result).toHaveText('[en] 你好 世界');
  // Four characters were typed, but one request may follow. If a letter didn't cancel the timer of
  // the one before it, four would go out after `resume`.
  expect(asked() - before).toBe(1);

  await page.getByRole('button', { name: '返回' }).tap();
  // Names match by substring. The closing quotation mark keeps this from finding the longer “你好
  // 世界” as well.
  await page.getByRole('button', { name: '“你好”' }).tap();
  await expect(page.locator('#od-tt-in')).toHaveValue('你好');
  await expect(result).toHaveText('[en] 你好');

  await page.context().setOffline(true);
  await page.locator('#od-tt-in').fill('再见');
  await expect(page.getByText('这次翻译没有完成')).toBeVisible();
  // Nothing is tapped here: the text that failed offline is sent again once the connection is
  // back.
  await page.context().setOffline(false);
  await expect(result).toHaveText('[en] 再见');

  // Here the service refuses while the connection holds. The text has to outlast the reload as one
  // that still waits, and the key on the home screen then translates it, as the fault is used up.
  site.service.faults.add({ path: 'translate/text', status: 503, times: 1 });
  await page.locator('#od-tt-in').fill('明天见');
  await expect(page.getByText('这次翻译没有完成')).toBeVisible();
  await page.reload();
  await openTab(page);
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  await expect(result).toHaveText('[en] 明天见');
});

test('a word that the keyboard is still composing is translated after a pause, and the space before it stays', async ({
  page, person,
}) => {
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const field = page.locator('#od-tt-in');
  const result = page.locator('#od-tt-dst');
  await field.pressSequentially('how ');
  // The request goes out without the space at the end, but the field has to keep it. If the
  // trimmed text were written back, the next word would make `howare`.
  await expect(result).toHaveText('[en] how');
  const keyboard = await page.context().newCDPSession(page);
  // Sets a composition and doesn't commit it, as a phone's keyboard does while a word is
  // underlined. A page that waited for the end of the composition would not translate `are` at
  // all.
  await keyboard.send('Input.imeSetComposition', { text: 'are', selectionStart: 3, selectionEnd: 3 });
  await expect(result).toHaveText('[en] how are');
  await expect(field).toHaveValue('how are');
});

test('a new translation is visible, however far the earlier texts were scrolled', async ({ page, person }) => {
  // The microphone key is pressed further down, so this test needs a voice although nobody speaks.
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  await page.evaluate(() => {
    // Ten earlier texts make the screen long enough for the result to be scrolled out of sight.
    const texts = Array.from({ length: 10 }, (_, at) => ({ src: `旧${at}`, dst: `old ${at}`, when: Date.now() }));
    localStorage.setItem('od_text_history', JSON.stringify(texts));
  });
  await openTab(page);
  const field = page.locator('#od-tt-in');
  const result = page.locator('#od-tt-dst');
  const scrollDown = () => page.locator('#od-talk-text-root .od-scroll').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  // Ends by scrolling the result away and checking that it's gone. That prepares the next call,
  // which can then succeed only if the page itself brings the result back.
  const isSeen = async (text: string) => {
    await expect(result).toHaveText(`[en] ${text}`);
    await expect(result).toBeInViewport();
    await scrollDown();
    await expect(result).not.toBeInViewport();
  };
  const translateAtHome = async (text: string) => {
    await page.locator('#od-home-text').fill(text);
    await page.getByRole('button', { name: '翻译输入文字' }).press('Enter');
  };
  await translateAtHome('cat');
  await isSeen('cat');
  await field.focus();
  await page.keyboard.type('s');
  await isSeen('cats');
  // A press without words leaves `cats` as it is, but whoever presses the key wants to see the
  // translation, so it has to come into view again.
  await page.locator('.od-txtop').press('Enter');
  await isSeen('cats');

  // Cut and pasted, the text is the same as before. Comparing old and new text alone would find no
  // change, yet the result has to be shown again.
  await field.selectText();
  await page.keyboard.press('Control+x');
  await scrollDown();
  // As the phone's menu does it, without a key.
  const menu = await page.context().newCDPSession(page);
  await menu.send('Input.dispatchKeyEvent', { type: 'char', commands: ['paste'] });
  await isSeen('cats');

  // Coming back is no new translation: the result is there, but the place to which the user had
  // scrolled is kept.
  await page.goBack();
  await page.goForward();
  await expect(result).toHaveText('[en] cats');
  await expect(result).not.toBeInViewport();
  await page.goBack();
  await translateAtHome('晚安');
  await isSeen('晚安');
});

test('whoever types on below a long translation stays there, and the earlier texts keep their place', async ({ page, person, site }) => {
  const long = 'Good morning. '.repeat(60).trim();
  // A fixed answer for the two texts of the loop, long enough to push the history far down.
  site.service.faults.add({ path: 'translate/text', status: 200, body: JSON.stringify({ translated: long }), times: 2 });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const field = page.locator('#od-tt-in');
  const list = page.locator('#od-tt-hist');
  // Each round begins a different text and ends at the bottom of the history, so the second one
  // has to scroll back up to the beginning by itself.
  for (const text of ['昨天的会议记录。', '大家早上好，今天我们先看一下新版本的进度。']) {
    await field.fill(text);
    await expect(list).toContainText(text);
    // Another text is read from its beginning.
    await expect(page.locator('.od-txr small')).toBeInViewport();
    await list.evaluate((list) => list.scrollIntoView({ block: 'end' }));
  }
  const place = await list.boundingBox();
  const line = gate();
  site.service.faults.add({ path: 'translate/text', until: line.opened });
  // Adds a letter to the text, where `fill` would replace it: the user is typing on and must not
  // be taken back to the beginning.
  await field.pressSequentially('上');
  await expect(page.getByText('翻译中…')).toBeInViewport();
  // If the long translation gave way to the one line 翻译中…, the history below it would jump up. Its
  // position is therefore compared to the pixel while the answer is held.
  expect((await list.boundingBox())!.y).toBe(place!.y);
  // Nothing is checked after this; it lets go of the request that the service still holds.
  line.open();
});

test('a failed translation is visible to whoever has read the end of a long one', async ({ page, person, site }) => {
  const long = 'Good morning. '.repeat(120).trim();
  site.service.faults.add({ path: 'translate/text', status: 200, body: JSON.stringify({ translated: long }), times: 1 });
  await person.open();
  await page.evaluate(() => {
    const texts = Array.from({ length: 10 }, (_, at) => ({ src: `旧${at}`, dst: `old ${at}`, when: Date.now() }));
    localStorage.setItem('od_text_history', JSON.stringify(texts));
    window.__kxNavigateTo('talk-text');
  });
  const field = page.locator('#od-tt-in');
  await field.fill('大家早上好。');
  await expect(page.locator('#od-tt-dst')).toHaveText(long);
  // Puts the keys below the translation at the top, then goes back 100 pixels, so that the last
  // lines of the translation are in view and its beginning is far above.
  await page.locator('.od-txacts').evaluate((end) => end.scrollIntoView({ block: 'start' }));
  await page.locator('.od-scroll').evaluate((list) => list.scrollBy(0, -100));
  // Added after the first translation has come, or the refusal could hit that one. The failure
  // then has to show where the user is reading, with the key to try again.
  site.service.faults.add({ path: 'translate/text', status: 503, times: 1 });
  await field.press('1');
  await expect(page.getByRole('button', { name: '重新翻译' })).toBeInViewport();
});

test('the late translation of a cleared text is neither shown nor stored nor read aloud', async ({ page, person, site }) => {
  await person.open();
  await openTab(page);
  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  // Both promises are made before the text is sent: `asked` tells that the service has the
  // request, `late` that its answer has reached the page.
  const late = answerTo(page, /translate\/text/);
  await page.locator('#od-home-text').fill('秘密');
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  await asked;
  const timesRead = () => site.service.log.filter(({ path }) => path === 'translate/tts').length;
  const readBefore = timesRead();
  // The text is cleared while its translation is under way, so the answer belongs to a text that
  // is no longer there.
  await page.getByRole('button', { name: '清空' }).first().tap();
  line.open();
  await late;
  // The checks below expect that nothing happens, and would pass at once if they ran before the
  // page had handled the late answer.
  await settle(page);
  await expect(page.locator('#od-tt-out')).toBeEmpty();
  await expect(page.getByText('暂无历史记录')).toBeVisible();
  expect(timesRead()).toBe(readBefore);
});

test('a text that is translated while the phone is in a pocket isn’t read aloud before its button is tapped', async ({
  page, person, site, context,
}) => {
  await person.open();
  const timesRead = () => site.service.log.filter(({ path }) => path === 'translate/tts').length;
  const readBefore = timesRead();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const field = page.locator('#od-tt-in');
  await expect(field).toBeVisible();
  // Offline, the translation can't finish before the page is hidden. The connection comes back
  // while it is hidden, so the result arrives unseen.
  await context.setOffline(true);
  await field.fill('明天见');
  await expect(page.getByText('这次翻译没有完成')).toBeVisible();
  await setHidden(page, true);
  await context.setOffline(false);
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 明天见');
  await setHidden(page, false);
  // Showing the page again must not make up for the reading either, so it gets time to do so
  // before the count is compared.
  await settle(page);
  expect(timesRead()).toBe(readBefore);
  await page.getByRole('button', { name: '朗读' }).tap();
  // Also shows that reading works here at all; otherwise the unchanged count above would prove
  // nothing.
  await expect.poll(timesRead).toBe(readBefore + 1);
});

test('the voice that reads a translation can be stopped by its button, and ends with its text', async ({ page, person }) => {
  // The sound has to last longer than the steps below. If it ended by itself, the count would drop
  // to 0 without the page having stopped anything.
  await page.route('**/translate/tts', (route) => route.fulfill({ contentType: 'audio/wav', body: silence(60) }));
  const sounds = await countSounds(page);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  await page.locator('#od-tt-in').fill('一段很长的文字');
  const read = page.getByRole('button', { name: '朗读' });
  // Waits for the sound as well as for the mark on the button, as stopping one that hasn't begun
  // would prove nothing. Exactly 1 also shows, the second time, that the first voice isn't still
  // playing.
  const begin = async () => {
    await read.tap();
    await expect(page.locator('.od-speaking')).toBeVisible();
    await expect.poll(sounds).toBe(1);
  };
  await begin();
  await read.tap();
  await expect.poll(sounds).toBe(0);
  await begin();
  await page.getByRole('button', { name: '清空' }).first().tap();
  await expect.poll(sounds).toBe(0);
});

test('a change of languages during a translation applies to that text', async ({ page, person, site }) => {
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  await page.locator('#od-tt-in').fill('早上好，你好吗？');
  // The request for the first target is on its way now, and is held. Changing the language earlier
  // would merely change what is asked.
  await asked;
  await chooseTarget(page, '日本語');
  // The second question may be dismissed.
  await page.getByRole('button', { name: '语言：中文 译成 日本語' }).tap();
  // The source is already changed when the second dialog is closed. That choice holds, and the
  // target stays 日本語.
  await page.getByRole('dialog', { name: '原文语言' }).getByRole('button', { name: '自动检测' }).tap();
  await page.getByRole('dialog', { name: '目标语言' }).getByRole('button', { name: '关闭' }).tap();
  await expect(page.getByRole('button', { name: '语言：自动检测 译成 日本語' })).toBeVisible();
  // The held answer was asked for before the change. The fault applies once, so the request for
  // Japanese isn't held, and its result has to stand even though the older answer may come after
  // it.
  line.open();
  await expect(page.locator('#od-tt-dst')).toHaveText('[ja] 早上好，你好吗？');
});

test('a translation isn’t shown under the name of another language that was chosen on the home screen, even if it comes late', async ({
  page, person, site,
}) => {
  await person.open();
  await openTab(page);
  // Goes forward to the text screen, so the page must have come back from there. The text itself
  // has to be kept; just the translation in the former language may not appear.
  const isUntranslated = async (text: string) => {
    await page.goForward();
    await expect(page.locator('#od-tt-in')).toHaveValue(text);
    await expect(page.locator('#od-tt-out')).toBeEmpty();
  };
  await page.locator('#od-home-text').fill('早上好');
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 早上好');
  await page.goBack();
  // First case: the translation is already there when the language changes on the home screen.
  await chooseTarget(page, '日本語');
  await isUntranslated('早上好');

  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  const late = answerTo(page, /translate\/text/);
  await page.locator('#od-tt-in').fill('晚上好');
  await asked;
  // Second case: the language changes while the answer is still held, so clearing what is shown
  // isn't enough. The page also has to recognise the late answer as one for the former target.
  await page.goBack();
  await chooseTarget(page, 'Français');
  line.open();
  await late;
  await settle(page);
  await isUntranslated('晚上好');
});

test('a text translated into another language waits for a key that takes no place from the others', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  await page.locator('#od-tt-in').fill('早上好');
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 早上好');
  // The positions of both keys are taken before and after. If 重新翻译 pushed them aside, a finger on
  // its way to one of them would hit something else.
  const others = () => Promise.all(['按住语音输入', '清空'].map((name) => page.getByLabel(name).boundingBox()));
  const before = await others();
  await chooseTarget(page, 'Français');
  const again = page.getByRole('button', { name: '重新翻译' });
  // Nothing is translated by itself here: a text that already had its translation waits for this
  // key, unlike one whose translation is still under way.
  await expect(again).toBeVisible();
  expect(await others()).toEqual(before);
  await again.press('Enter');
  await expect(page.locator('#od-tt-dst')).toHaveText('[fr] 早上好');
  // The key is done once the translation is there. The focus is expected on the heading, so that
  // whoever uses a keyboard or a screen reader continues from a known place.
  await expect(page.getByRole('heading', { name: '文本翻译' })).toBeFocused();
});

test('a pasted text whose end doesn’t fit into the field says so, and one that just fits doesn’t', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const field = page.locator('#od-tt-in');
  const menu = await context.newCDPSession(page);
  // Selects the old text first, so that the pasted one replaces it and has the field's whole
  // length to itself.
  const paste = async (text: string) => {
    await page.evaluate((text) => navigator.clipboard.writeText(text), text);
    await field.selectText();
    await menu.send('Input.dispatchKeyEvent', { type: 'char', commands: ['paste'] });
  };
  // The line ends of Windows are two letters there, and one in the field.
  const lines = 'ab\r\n'.repeat(1666);
  // In the field, each line has three letters: 1666 × 3 = 4998, and `cd` makes exactly 5000. The
  // clipboard holds 1666 × 4 + 2 = 6666, so a check of that length against the limit would warn
  // without need.
  await paste(`${lines}cd`);
  await expect(field).toHaveValue(/cd$/);
  await expect(page.locator('#kx-toast')).toBeEmpty();
  // One letter more: 4998 + 3 = 5001, so the `z` is cut off and the user has to be told.
  await paste(`${lines}xyz`);
  await expect(field).toHaveValue(/xy$/);
  await expect(page.getByText('最多 5000 字 · 粘贴的文字末尾没有放进来')).toBeVisible();
});

test('a translation that comes after the screen was left is shown on the next visit, but never for another text', async ({
  page, person, site,
}) => {
  await person.open();
  await openTab(page);
  const result = page.locator('#od-tt-dst');
  // Leaves the text screen for another one and returns, which counts as its next visit.
  const lookAway = async () => {
    await page.evaluate(() => window.__kxNavigateTo('rec'));
    await page.goBack();
  };
  const translate = async (text: string) => {
    await page.locator('#od-home-text').fill(text);
    await page.getByRole('button', { name: '翻译输入文字' }).tap();
  };
  // The fault applies once, so 苹果 is held while 香蕉 is translated right away. The answers then
  // arrive in the opposite order to the requests.
  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  const late = answerTo(page, /translate\/text/);
  await translate('苹果');
  await asked;
  await page.goBack();
  await translate('香蕉');
  await expect(result).toHaveText('[en] 香蕉');
  line.open();
  await late;
  await settle(page);
  // The late answer could have been stored without being shown, and turn up when the screen is
  // opened again. So the result is checked after another visit, too.
  await lookAway();
  await expect(result).toHaveText('[en] 香蕉');
  // Left before the pause that starts the translation.
  await page.locator('#od-tt-in').fill('樱桃');
  // Nothing is typed or pressed after the return: leaving must not cancel the translation that the
  // typing has called for.
  await lookAway();
  await expect(result).toHaveText('[en] 樱桃');
});

test('a text doesn’t wait any more once it has a translation: a saved one, which is read offline too, or one that came late', async ({
  page, person, site, context,
}) => {
  await person.open();
  await openTab(page);
  const key = page.getByRole('button', { name: '翻译输入文字' });
  const result = page.locator('#od-tt-dst');
  const translate = async (text: string) => {
    await page.locator('#od-home-text').fill(text);
    // Taps that follow each other so soon would be ignored.
    await key.press('Enter');
  };
  const saved = page.getByRole('button', { name: '“你好”' });
  // With an empty field, the key on the home screen opens a text that still waits. So the field on
  // the text screen stays empty only if none does. Expects the text screen with 你好 at the start,
  // and ends on the home screen, where the next step begins.
  const nothingWaits = async () => {
    await settle(page);
    await expect(result).toHaveText('[en] 你好');
    await page.goBack();
    await translate('');
    await expect(page.locator('#od-tt-in')).toHaveValue('');
    await page.goBack();
  };
  await translate('你好');
  await expect(result).toHaveText('[en] 你好');
  await page.goBack();
  await expect(saved).toBeVisible();
  await context.setOffline(true);
  // Each round fails offline first, so that 你好 waits again although it has a saved translation.
  // Opening that one, from the history or from the home screen, has to end the waiting without a
  // request.
  for (const inHistory of [true, false]) {
    await translate('你好');
    await expect(page.getByText('这次翻译没有完成')).toBeVisible();
    // The locator must match a single button, so this also fails if the failed attempt has added a
    // row of its own.
    if (inHistory) await page.locator('#od-tt-hist').getByRole('button').tap();
    else await page.goBack().then(() => saved.tap());
    await nothingWaits();
  }
  await context.setOffline(false);

  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  const late = answerTo(page, /translate\/text/);
  await translate('晚安');
  await asked;
  await page.goBack();
  // Another text is opened while 晚安 is still being translated. The late answer must not replace 你好
  // on the screen, but it has to end the waiting of 晚安.
  await saved.tap();
  line.open();
  await late;
  await nothingWaits();
});

test('a text that is there again after a deleted letter counts as translated', async ({ page, person }) => {
  await person.open();
  await openTab(page);
  const translate = page.getByRole('button', { name: '翻译输入文字' });
  await page.locator('#od-home-text').fill('cat');
  await translate.tap();
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] cat');
  const field = page.locator('#od-tt-in');
  // In one step: on a busy machine, the time between the two changes could count as a pause.
  await field.evaluate((element: HTMLTextAreaElement) => {
    // Setting `value` from a script fires no event, so each change is announced by hand. No timer
    // can run within the loop, so the page sees both changes before any pause is over.
    for (const text of ['catx', 'cat']) {
      element.value = text;
      element.dispatchEvent(new InputEvent('input', { bubbles: true }));
    }
  });
  // Left before the pause ends. The page has to notice by itself that `cat` is the text whose
  // translation it already shows, or it would keep it as one that waits.
  await page.goBack();
  // With an empty field, it shows a text that waits for its translation. A tap so soon after the first would be ignored.
  await translate.press('Enter');
  await expect(field).toHaveValue('');
});

test('a tap on the microphone key puts off no translation, neither of typed text nor of words that are still to come', async ({
  page, person,
}) => {
  // The test counts on a slow start and on final words that come after the key is released: both
  // presses below fall into these gaps.
  Object.assign(speech, { tones: true, openingMs: 900, finalMs: 300 });
  await giveVoice(page);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const field = page.locator('#od-tt-in');
  const result = page.locator('#od-tt-dst');
  const key = page.locator('.od-txtop');
  await field.fill('我说');
  // Pressed before the pause after typing is over. The dictation that begins here must not cancel
  // the translation that is due.
  await key.press('Enter');
  await expect(result).toHaveText('[en] 我说');
  // The next part needs a dictation of its own, so the first one has to be closed completely.
  await expect.poll(openSockets).toBe(0);

  await key.focus();
  await page.keyboard.down('Enter');
  await expect(page.locator('.od-txtop.on')).toBeVisible();
  await speak(page, [1, 2]);
  await page.keyboard.up('Enter');
  // A second, short press while the words of the first are still on their way. They have to be
  // added to the typed text, and the whole is then translated: 我说 and 一二 become 我说一二.
  await key.press('Enter');
  await expect(result).toHaveText('[en] 我说一二');
});

test('a press of the microphone key without words translates only a text that is shown without its translation', async ({
  page, person,
}) => {
  speech.tones = true;
  await giveVoice(page);
  const answered = watchRequests(page);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  const rows = page.locator('#od-tt-hist li');
  await page.locator('#od-tt-in').fill('早上好');
  await expect(rows).toHaveCount(1);
  // Two ways to reach a text together with its translation: from the history, and by returning to
  // the screen. After either, a press without words has nothing to translate.
  const fromHistory = () => rows.getByRole('button').tap();
  const onNextVisit = async () => {
    await page.evaluate(() => window.__kxNavigateTo('rec'));
    await page.goBack();
  };
  const pressWithoutWords = async (isNoisy: boolean) => {
    await page.locator('.od-txtop').focus();
    await page.keyboard.down('Enter');
    await expect(page.locator('.od-txtop.on')).toBeVisible();
    // The connection has to be open before the empty text is sent, or no dictation would receive
    // it.
    await expect.poll(openSockets).toBe(1);
    // Some services answer a noise with an empty text.
    if (isNoisy) speech.say({ type: 'subtitle.source', text: '', isFinal: true });
    await keepSilent(page, 600);
    await page.keyboard.up('Enter');
    // The dictation ends some time after the key is released. What the page does about missing
    // words can't be judged earlier.
    await expect.poll(openSockets).toBe(0);
  };
  for (const show of [fromHistory, onNextVisit]) {
    await show();
    await pressWithoutWords(true);
    await settle(page);
    // A needless translation would show up late, so the rows are counted after the requests have
    // been answered.
    await answered();
    await expect(rows).toHaveCount(1);
  }
  // Now the text is on the screen without a translation, and the same press without words has to
  // translate it.
  await chooseTarget(page, '日本語');
  await expect(page.locator('#od-tt-out')).toBeEmpty();
  await pressWithoutWords(false);
  await expect(page.locator('#od-tt-dst')).toHaveText('[ja] 早上好');
});

test('hold to speak on the translation tab loses no word, even if the headset disconnects', async ({
  page,
  person,
}) => {
  Object.assign(speech, { tones: true, openingMs: 800, finalMs: 300, keeps: true });
  await giveVoice(page);
  await person.open();
  await openTab(page);
  await page.evaluate(() => {
    // Wraps the browser's function so that the test can end a stream that the page has opened. It
    // has to be in place before the key is pressed.
    const ask = navigator.mediaDevices.getUserMedia;
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      addEventListener('headset-gone', () => {
        for (const track of stream.getTracks()) {
          track.stop();
          // `stop()` called by a script fires no `ended` event, as a headset that disconnects
          // would, so the event is sent by hand.
          track.dispatchEvent(new Event('ended'));
        }
      }, { once: true });
      return stream;
    };
  });
  // Measured before the press, as the key has another name while it is held.
  const key = (await page.getByRole('button', { name: '语音输入' }).boundingBox())!;
  const touches = await page.context().newCDPSession(page);
  // A `tap` would release at once. Separate events keep the finger down while the microphone
  // changes; the protocol wants an empty list of points when the last finger is lifted.
  const touch = (type: 'touchStart' | 'touchEnd') =>
    touches.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x: key.x + 20, y: key.y + 20 }] });
  await touch('touchStart');
  await expect(page.getByRole('button', { name: '正在语音输入，松开结束' })).toBeVisible();
  await speak(page, [1, 2, 3]);
  await expect(page.locator('#od-tt-in')).toHaveValue('一二三');
  // Adds up the frames of all entries in `heard`, since the sound may go on in a new one after the
  // change of microphones.
  const heard = () => speech.heard.reduce((sum, { frames }) => sum + frames.length, 0);
  await page.evaluate(() => dispatchEvent(new Event('headset-gone')));
  // The page has opened the phone's own microphone.
  const before = heard();
  // More than five new frames show that sound is arriving again. Words spoken before that would be
  // lost by the test, not by the page.
  await expect.poll(heard).toBeGreaterThan(before + 5);
  await speak(page, [4, 5]);
  await touch('touchEnd');
  await expect(page.locator('#od-tt-in')).toHaveValue('一二三四五');
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 一二三四五');
});

test('hold to speak: no words are lost between two presses, late ones don’t replace typed text, and nothing is read aloud', async ({
  page, person, site,
}) => {
  Object.assign(speech, { tones: true, openingMs: 900, finalMs: 300 });
  await giveVoice(page);
  const answered = watchRequests(page);
  await person.open();
  await openTab(page);
  // The field on the home screen is empty, so the key just opens the text screen.
  await page.getByRole('button', { name: '翻译输入文字' }).tap();
  const field = page.locator('#od-tt-in');
  // One hold of the key: it speaks once the page shows that it is listening, and returns at the
  // release, without waiting for the final words. So a second call starts while words of the first
  // are still to come.
  const dictate = async (words: number[]) => {
    await page.locator('.od-txtop').focus();
    await page.keyboard.down('Enter');
    await expect(page.locator('.od-txtop.on')).toBeVisible();
    await speak(page, words);
    await page.keyboard.up('Enter');
  };
  await dictate([1, 2]);
  // The words of both presses have to be there, and in the order in which they were spoken.
  await dictate([3, 4]);
  await expect(field).toHaveValue('一二三四');
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 一二三四');
  await dictate([5, 6]);
  // In one step: `fill` first selects the text, which late words may change before it types.
  await field.evaluate((element: HTMLTextAreaElement) => {
    element.value = '我自己写的';
    element.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  // Once the connections are closed, no more words can come. The field is compared after that, as
  // late ones could still have replaced the typed text.
  await expect.poll(openSockets).toBe(0);
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 我自己写的');
  await answered();
  await expect(field).toHaveValue('我自己写的');

  const timesRead = () => site.service.log.filter(({ path }) => path === 'translate/tts').length;
  const readBefore = timesRead();
  const line = gate();
  const asked = site.service.faults.add({ path: 'translate/text', until: line.opened, times: 1 }).hit;
  await field.fill('晚到的');
  await asked;
  // The key is held while the answer comes. A voice reading it aloud now would be heard by the
  // open microphone, so the count is compared before the key is released.
  await page.locator('.od-txtop').focus();
  await page.keyboard.down('Enter');
  line.open();
  await expect(page.locator('#od-tt-dst')).toHaveText('[en] 晚到的');
  await settle(page);
  expect(timesRead()).toBe(readBefore);
  await page.keyboard.up('Enter');

  // Emptied so that there is no text to translate: the two messages below are about the use of the
  // key. A mere tap gets the hint to hold it, a hold in silence the news that no speech was
  // recognised.
  await field.fill('');
  await page.locator('.od-txtop').tap();
  await expect(page.getByText('按住说话', { exact: true })).toBeVisible();
  await page.locator('.od-txtop').focus();
  await page.keyboard.down('Enter');
  await keepSilent(page, 600);
  await page.keyboard.up('Enter');
  await expect(page.getByText('没有识别到清晰语音')).toBeVisible();
});
