/*
 * These browser tests check which messages a page announces to a screen reader, in what order, and
 * where keyboard focus goes. Those that compare announcements call `listen` on the page before
 * `person.open()`, then read the collected texts through the function it returns. As that list
 * keeps growing, tests compare it whole, or only the part after a known point. The speech
 * service's state is shared by the tests in a process, so it is calmed after each one.
 */
import { speech } from '../local/service/sockets';
import { listen } from './listener';
import { expect, test } from './site';
import { gate } from './timing';
import { giveVoice, speak } from './voice';

// Announcements to screen readers.

test.afterEach(() => speech.calm());

test('the start, pause and end of a recording are announced, and so are its finished minutes', async ({ page, person }) => {
  const heard = await listen(page);
  await person.open();
  await page.locator('.phone-recbtn').tap();
  const act = (name: string) => page.locator(`[data-proto-state="transcript"] [data-kx-rec-act="${name}"]`).tap();
  // Waits until the timer's seconds read 02 to 09, so that some recording time has passed before
  // the pause.
  await expect(page.locator('.phone-rectimer')).toHaveText(/:0[2-9]$/);
  await act('pause');
  await expect(page.locator('.kx-s11-live-state')).toHaveText('已暂停');
  // The same button resumes the recording, so the state goes back to 录音中.
  await act('pause');
  await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
  await act('done');
  await expect.poll(async () => (await heard()).said).toContain('纪要已生成');
  // The whole list is compared only after the last message has arrived. An announced timer tick or
  // a repeated state would be an extra entry and fail here.
  expect(await heard()).toEqual({ said: ['录音中', '已暂停', '录音中', '已保存至本机 · 正在转写', '纪要已生成'], beside: [] });
});

test('a translation is announced once, when it is complete, and nothing while the microphone listens', async ({ page, person }) => {
  Object.assign(speech, { tones: true });
  await giveVoice(page);
  const heard = await listen(page);
  // An init script runs before the page's own scripts, so the setting is already stored when they
  // first read it.
  await page.addInitScript(() => localStorage.setItem('od_talk_cfg', JSON.stringify({ subOnly: true })));
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '对话翻译' }).tap();
  const key = page.locator('[data-hk=me]');
  // Messages from getting to this screen are set aside here. Later checks look only at what
  // follows them.
  const before = (await heard()).said;
  await key.focus();
  // The key stays down until `up` below, so everything in between happens while the microphone
  // listens.
  await page.keyboard.down('Enter');
  await expect(page.locator('.hears')).toBeVisible();
  await speak(page, [1, 2, 3]);
  // A message that arrives during listening has to wait as well, and must not get lost.
  await page.evaluate(() => (window as unknown as { kxWalletToast(text: string): void }).kxWalletToast('已保存'));
  await speak(page, [4]);
  expect((await heard()).said).toEqual(before);
  await expect(key).toHaveAttribute('aria-pressed', 'false');
  await page.keyboard.up('Enter');
  // On release the waiting message comes first, then tones 1 to 4 as a single text. Announcing the
  // first three separately would add an entry.
  await expect.poll(async () => (await heard()).said.slice(before.length)).toEqual(['已保存', 'one two three four']);
  expect((await heard()).beside).toEqual([]);
  // A screen reader's tap starts listening until the next one. Only then does the key say that it is pressed.
  await key.dispatchEvent('click');
  await expect(key).toHaveAttribute('aria-pressed', 'true');
});

test('an answer of the assistant is announced once, when it is complete', async ({ page, person }) => {
  const heard = await listen(page);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('chat'));
  await page.getByLabel('问点什么').fill('有哪些待办？');
  await page.getByRole('button', { name: '发送' }).tap();
  // The list must hold exactly one entry. An answer read out in pieces would leave several, and
  // the poll would never match.
  await expect.poll(async () => (await heard()).said).toEqual([expect.stringMatching(/^回答：.*示例回答/)]);
  expect((await heard()).beside).toEqual([]);
});

test('after ticking a todo by keyboard, the undo button stays until Tab has reached it', async ({ page, person }) => {
  const todos = Array.from({ length: 9 }, (_, index) => ({ title: `第 ${index} 件`, due: '2026-03-18' }));
  person.has({ todos });
  // Installed before the page opens, so that its timers follow the clock that `runFor` moves on.
  await page.clock.install();
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  const tick = page.getByRole('checkbox').first();
  await tick.focus();
  await page.keyboard.press('Space');
  const undo = page.getByRole('button', { name: '撤销' });
  await expect(undo).toBeVisible();
  // A second of page time passes before each Tab. With `stops` running from 0 to 29, the button
  // has to be reached within 30 presses.
  for (let stops = 0; !(await undo.evaluate((button) => button === document.activeElement)); stops++) {
    expect(stops).toBeLessThan(30);
    await page.clock.runFor(1000);
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Enter');
  await expect(page.getByRole('heading', { name: '待办中心' })).toBeFocused();
  // It would cover the keys of a conversation.
  await tick.press('Space');
  await expect(undo).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('talk-live'));
  // `count()` doesn't retry, so the button must be gone as soon as the navigation call has
  // returned.
  expect(await undo.count()).toBe(0);
});

test('after a recording is deleted, the one that is shown next is announced', async ({ page, person }) => {
  const heard = await listen(page);
  person.has({ title: '甲会' }, { title: '乙会' });
  await person.open();
  await page.getByRole('button', { name: /甲会/ }).press('Enter');
  // Unlike a tap, a key doesn't wait until the button is enabled.
  await page.getByRole('button', { name: '更多', disabled: false }).press('Enter');
  await page.getByRole('button', { name: '删除录音' }).press('Enter');
  // Without `exact`, the name would also match 删除录音, as names are matched by substring.
  await page.getByRole('button', { name: '删除', exact: true }).press('Enter');
  await expect.poll(async () => (await heard()).said.slice(-2)).toEqual(['已删除', '乙会']);
  await expect(page.getByRole('heading', { name: '乙会' })).toBeFocused();
});

test('messages are announced while a sheet is open, but a confirmation holds them back until it is answered', async ({ page, person }) => {
  const heard = await listen(page);
  await page.clock.install();
  await person.open();
  await page.waitForFunction(() => '_showSheet' in window.__kx_app);
  type Shell = { kxWalletToast(text: string): void };
  // The function runs in the page and can't see the test's variables, so the text is passed as an
  // argument.
  const tell = (text: string) => page.evaluate((news) => (window as unknown as Shell).kxWalletToast(news), text);
  await page.evaluate(() => window.__kx_app._showSheet('内容', '标题'));
  await tell('表单之上');
  await expect.poll(async () => (await heard()).said).toEqual(['表单之上']);
  // With `aria-modal`, iPhones would announce nothing outside the sheet.
  await expect(page.locator('[aria-modal=true]')).toHaveCount(0);
  await page.evaluate(() => window.kxConfirmDialog({ title: '删除？' }));
  await tell('问题之后');
  // Gives the page a second in which it could wrongly announce the message. Checking at once might
  // pass merely by being early.
  await page.clock.runFor(1000);
  expect((await heard()).said).toEqual(['表单之上']);
  await page.getByRole('button', { name: '取消' }).tap();
  await expect.poll(async () => (await heard()).said).toEqual(['表单之上', '问题之后']);
});

test('that something is being opened is announced only if it takes a while', async ({ page, person }) => {
  const heard = await listen(page);
  // The unread messages are announced too, at any moment.
  const openings = async () => (await heard()).said.filter((text) => text !== '1 条未读');
  await person.open();
  await page.waitForFunction(() => '__kxMountOverlay' in window);
  const bell = page.getByRole('button', { name: /消息中心/ });
  const opened = page.getByRole('dialog', { name: '消息中心' });
  const arrives = gate();
  // Holds back matching scripts until the gate opens, which makes the first opening slow. It is
  // set after the page has loaded, so the start isn't delayed.
  await page.route(/assets.*js/, (route) => arrives.opened.then(() => route.continue()));
  await bell.press('Enter');
  await expect.poll(openings).toEqual(['正在打开']);
  arrives.open();
  await expect(opened).toBeVisible();
  await page.keyboard.press('Escape');
  await bell.press('Enter');
  await expect(opened).toBeVisible();
  await page.evaluate(() => window.kxWalletToast('已保存'));
  // The saved message marks the end of the second, quick opening. Had that been announced, another
  // 正在打开 would stand before it.
  await expect.poll(openings).toEqual(['正在打开', '已保存']);
});

test('a translation whose voice can’t be fetched is announced by the screen reader', async ({ page, person, site }) => {
  const heard = await listen(page);
  await person.open();
  // Makes the voice request fail with status 503 before any text is entered, so the first
  // translation already meets the fault.
  site.service.faults.add({ path: 'translate/tts', status: 503 });
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  await page.getByLabel('原文').fill('今天天气很好');
  await expect.poll(async () => (await heard()).said).toEqual(['朗读暂不可用', '[en] 今天天气很好']);
});
