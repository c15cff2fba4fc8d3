/*
 * Drives the screen of one recording in a browser, against a local service whose stored data,
 * replies and log the tests reach through the site fixture. A test gives a person some recordings,
 * opens the app and one recording, acts by touch or keyboard, and then compares the screen with
 * what the service or the browser has stored. Order matters: a rule that delays, drops or replaces
 * a reply must be added before the action that sends the request. Late replies are staged with a
 * gate, which is handed to such a rule and opened once the page is in the state under test. Checks
 * that something did not happen first wait for a sign that the reply came or that the page is
 * quiet.
 */
import type { Page } from '@playwright/test';
import type { Recording } from '../src/core/records/recording';
import { workOf } from '../local/service/agent';
import { interruption } from '../local/service/families/assistant';
import { silence } from '../local/service/silence';
import { meeting } from './meeting';
import { refusal } from './refusal';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { answerTo, frames, gate, settle } from './timing';
import { drag, tapTwice } from './touch';

/**
 * The list must be on screen, since the title is looked up there. The match is exact, so that a
 * title like “会” doesn't also hit “甲会”. On return, the recording has been read and its tabs can be
 * used.
 */
const open = async (page: Page, title: string) => {
  await page.locator('.phone-rec-list').getByText(title, { exact: true }).tap();
  await expect(page.getByRole('heading', { level: 1, name: title, exact: true })).toBeVisible();
  // The title is shown before the recording has been read.
  await expect(page.getByRole('tab', { name: '转写' })).toBeEnabled();
};
/** The last short message. Its text stays in the element after it has disappeared. */
const toast = (page: Page) => page.locator('#kx-toast');
const tab = (page: Page, name: string) => page.getByRole('tab', { name }).tap();
/**
 * A meeting of 500 sentences that names an audio path. The path alone provides no sound: a test
 * that really plays must also save a file in the service. Other metadata is kept, including what
 * the caller passes in, but audio_path is always replaced.
 */
const audible = (more: Partial<Recording> = {}) => {
  const record = meeting(500, more);
  return { ...record, metadata: { ...record.metadata, audio_path: 'audio' } };
};
/** The playback position in seconds. */
const position = async (page: Page) => {
  // The text is “position / duration”, of which the first half is read: “15:00 / 20:00” gives 15
  // and 0, thus 900. Just two fields are taken apart, so this relies on minutes that go on
  // counting past 59, as in “90:00”.
  const [minutes, seconds] = (await page.locator('.z-ptime').textContent())!.split(' / ')[0]!.split(':').map(Number);
  return minutes! * 60 + seconds!;
};

/** Everything in the storage that the windows of a browser share. */
const storedTexts = (page: Page) => page.evaluate(() => Object.values(localStorage).join());

/**
 * Expects the recording's screen, on any of its tabs. It doesn't wait for the editor to appear,
 * because some tests use it to show that the editor stays closed.
 */
const editTranscript = async (page: Page) => {
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '编辑转写' }).last().tap();
};

test('late replies for one recording never reach the screen of another', async ({ page, person, site }) => {
  person.has(meeting(20, { id: 'a', title: '甲会' }), { id: 'b', title: '乙会', summary: '乙会的纪要写在这里。', transcript: '乙的话' });
  await person.open();
  const line = gate();
  // Holds what is requested below records/a/, such as the source of a sentence and the
  // regeneration. The pattern must leave records/a itself alone: open() waits until that has been
  // read and would hang otherwise.
  site.service.faults.add({ path: 'records/a/*', until: line.opened });
  await open(page, '甲会');
  await page.getByRole('button', { name: '查看原文' }).first().tap();
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await tab(page, '问答');
  await page.getByRole('button', { name: '这次会定了哪些决策？' }).tap();
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();

  await open(page, '乙会');
  line.open();
  // The message belongs to the first recording but appears over the second, and it shows that the
  // late reply has been handled. Without this wait, the checks below could pass simply because
  // nothing had arrived yet.
  await expect(toast(page)).toHaveText('纪要已重新生成');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('乙会');
  await expect(page.locator('.kx-zdt-scr')).toContainText('乙会的纪要');
  await expect(page.locator('.kx-zdt-scr')).not.toContainText(/溯源|首页已经完成/);
  await tab(page, '问答');
  await expect(page.locator('.kx-zdt-scr')).toContainText('问我关于这次录音的任何问题');
});

test('minutes that are rewritten with another template appear only in their own recording', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '甲会', summary: '甲的纪要。' }, { id: 'b', title: '乙会', summary: '乙的纪要。' });
  await person.open();
  await open(page, '甲会');
  const line = gate();
  // With times: 1 only the first of the two requests is held. The second one, for 客户拜访, is free to
  // finish earlier, so the reply for 课堂笔记 can come last and must still not win.
  site.service.faults.add({ path: 'records/a/template', until: line.opened, times: 1 });
  // The second template is chosen while the first one is being applied: the last choice wins.
  for (const name of ['课堂笔记', '客户拜访']) {
    await page.getByRole('button', { name: '会议纪要模板' }).tap();
    await page.getByRole('radio', { name }).tap();
    await page.getByRole('button', { name: '应用模板' }).tap();
  }
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await open(page, '乙会');
  line.open();
  await expect(toast(page)).toHaveText('已按新模板生成');
  await expect(page.locator('.kx-zdt-scr')).toContainText('乙的纪要。');
  // The button is named after the template in use. The second recording must still show its own
  // one, although the template of the first has just changed.
  await expect(page.getByRole('button', { name: '会议纪要模板' })).toBeVisible();
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await open(page, '甲会');
  await expect(page.getByRole('button', { name: '客户拜访模板' })).toBeVisible();

  // Only the reply is lost: the service has switched the template.
  site.service.faults.add({ path: 'records/a/template', drop: 'reply' });
  // From here on the service does its work but the page gets no answer. The new button name and
  // the message can therefore appear only if the page finds out by another request that the
  // template was switched.
  await page.getByRole('button', { name: '客户拜访模板' }).tap();
  await page.getByRole('radio', { name: '课堂笔记' }).tap();
  await page.getByRole('button', { name: '应用模板' }).tap();
  await expect(page.getByRole('button', { name: '课堂笔记模板' })).toBeVisible();
  await expect(toast(page)).toHaveText('已按新模板生成');

  // An accepted change without any minutes leaves those on screen.
  site.service.faults.clear();
  // The earlier rule for the same path had to be cleared first, or it could go on dropping the
  // reply that this one provides.
  site.service.faults.add({ path: 'records/a/template', status: 200, body: '{"ok":true}' });
  await page.getByRole('button', { name: '课堂笔记模板' }).tap();
  await page.getByRole('radio', { name: '客户拜访' }).tap();
  await page.getByRole('button', { name: '应用模板' }).tap();
  await expect(toast(page)).toHaveText('模板还没切换，当前模板已保留');
  await expect(page.locator('.kx-zdt-scr')).toContainText('甲的纪要。');
});

test('a tap on a sentence moves playback there; the transcript follows until the reader scrolls away', async ({ page, person, site }) => {
  person.has(audible({ id: 'a' }));
  // The numbers in these tests fit one sentence every 2.4 seconds: 500 sentences take 1200
  // seconds, the length of this file. So any sentence that is tapped has sound behind it.
  site.service.store.saveAudio('a', 'audio/wav', silence(1200, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  // A tap on a chapter shows the play bar, also on the first one.
  await page.locator('[data-zdt-chrows] button').first().tap();
  // Names are matched as substrings by default. Without exact, 播放 would also find buttons such as
  // 停止播放.
  await expect(page.getByRole('button', { name: '播放', exact: true })).toBeVisible();
  await tab(page, '转写');
  // While paused, a tap changes the position without starting playback.
  await page.locator('[data-i="3"]').tap();
  // Sentence 3 begins at 3 × 2.4 = 7.2 seconds, which the display shows as 7.
  expect(await position(page)).toBe(7);
  await expect(page.getByRole('button', { name: '播放', exact: true })).toBeVisible();

  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await expect(page.getByRole('button', { name: '暂停' })).toBeVisible();
  await page.locator('[data-i="5"]').tap();
  // Accepts sentences 6 to 19, but not 5, the one that was tapped. The mark must have moved on by
  // itself, which proves that playback is running; the wide range leaves room for a slow machine.
  await expect(page.locator('[aria-current]')).toHaveAttribute('data-i', /^([6-9]|1\d)$/);
  // Sentence 6 begins at 14.4 seconds, shown as 14, so this is the lowest position that fits the
  // mark checked above.
  expect(await position(page)).toBeGreaterThanOrEqual(14);

  // After a long jump, the transcript shows the sentence that is being played.
  await page.getByRole('slider', { name: '播放进度' }).fill('900');
  await expect(page.locator('[aria-current]')).toBeInViewport();
  expect(await position(page)).toBeGreaterThanOrEqual(900);
  // So it does if that sentence is hidden behind the search field.
  const short = page.locator('[data-i="363"]');
  // Puts the sentence at the upper edge of the scrolling area, where the search field covers it.
  // The slider is then set to 871.3, just after the start of this sentence at 363 × 2.4 = 871.2.
  await short.evaluate((sentence) => sentence.scrollIntoView());
  await page.getByRole('slider', { name: '播放进度' }).fill('871.3');
  await expect(short).toHaveAttribute('aria-current');
  // A covered element still counts as being in the viewport, so toBeInViewport() would prove
  // nothing here. The distance from the top shows that the sentence has come out from under the
  // field.
  expect((await short.boundingBox())!.y).toBeGreaterThan(200);
  // It goes on when translations move the sentences apart.
  await page.getByRole('button', { name: '显示语言：原文' }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  await expect(page.locator('.kx-tx-tr').first()).toBeAttached();
  await expect(page.locator('[aria-current]')).toBeInViewport();

  // A reader who has scrolled away stays there, even when the transcript is redrawn.
  await page.locator('.kx-zdt-scr').evaluate((body) => body.scrollTo(0, 0));
  // Changes the service's own data, as another device would. The page learns of it only through
  // the setActive() call that follows, which leads to the redraw under test.
  site.service.store.account(person.phone).records[0]!.final.metadata!.speaker_names = { 说话人1: '小林' };
  await page.evaluate(() => window.__kx_app.setActive('a'));
  await expect(page.locator('.turn .h b').first()).toHaveText('小林');
  // The played sentence is still marked after the redraw, although it is far from what the reader
  // sees. The mark and the scroll position are independent of each other once the reader has
  // scrolled away.
  await expect(page.locator('[aria-current]')).toHaveCount(1);
  await expect(page.locator('[data-i="0"]')).toBeInViewport();
});

// The second value says how far down the visible area the played sentence is placed, as a share of
// its height. The third says how many sentences before it the reader looks at: with 9, that one is
// still in view because the played sentence is near the lower edge.
for (const [does, height, back] of [
  ['has paused playback', 0.5, 0],
  ['has then gone back to earlier sentences', 0.9, 9],
] as const) {
  test(`a reader who ${does} keeps their place when translations arrive`, async ({ page, person, site }) => {
    person.has(audible({ id: 'a' }));
    site.service.store.saveAudio('a', 'audio/wav', silence(1200, 8000));
    await person.open();
    await open(page, '新版本进度与发布安排');
    await tab(page, '转写');
    await page.getByRole('button', { name: '播放', exact: true }).tap();
    await page.getByRole('slider', { name: '播放进度' }).fill('600');
    const played = page.locator('[aria-current]');
    // 600 seconds are the start of sentence 250, and playback runs on until it is paused. The
    // pattern lets it get as far as 259 in the meantime.
    await expect(played).toHaveAttribute('data-i', /^25/);
    await page.getByRole('button', { name: '暂停' }).tap();
    await page.locator('.kx-zdt-scr').evaluate((body, share) => {
      const frame = body.getBoundingClientRect();
      // Moves the sentence to the wanted share of the frame. With a sentence at 700, a frame from
      // 100 that is 600 high and a share of 0.5, it scrolls by 700 − 100 − 300 = 300, and the
      // sentence ends up at 400, the middle of the frame.
      body.scrollTop += body.querySelector('[aria-current]')!.getBoundingClientRect().top - frame.top - frame.height * share;
    }, height);
    // The index is read after the pause, so it can't change any more. If sentence 250 was being
    // played and back is 9, the sentence to keep in view is 241.
    const read = page.locator(`[data-i="${Number(await played.getAttribute('data-i')) - back}"]`);
    await expect(read).toBeInViewport();
    await page.getByRole('button', { name: '显示语言：原文' }).tap();
    await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
    await expect(page.locator('.kx-tx-tr').first()).toBeAttached();
    await expect(read).toBeInViewport();
  });
}

test('a tap on a sentence also moves playback in a recording of unknown duration', async ({ page, person, site }) => {
  person.has(audible({ id: 'a', duration_sec: undefined }));
  site.service.store.saveAudio('a', 'audio/wav', silence(1200, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  await page.locator('[data-i="50"]').tap();
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  // Sentence 50 begins at 120 seconds. A position above that needs both: the tap has set the
  // starting point although no duration is known, and playback has run on from there.
  await expect.poll(() => position(page)).toBeGreaterThan(120);
});

test('playback continues after the access token has expired', async ({ page, person, site }) => {
  person.has(audible({ id: 'a' }));
  site.service.store.saveAudio('a', 'audio/wav', silence(1200, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  // Some sound must have been played before the token expires, so that the player already holds an
  // address with the old token. Otherwise the first address would be made after the expiry, and
  // the renewal would go untested.
  await expect.poll(() => position(page)).toBeGreaterThan(0);

  // Both sides have to know of the expiry: the service stops accepting the token, and the next
  // line changes the expiry that the page has stored.
  site.service.store.expireAccess(person.phone);
  await page.evaluate(() => localStorage.setItem('kestro_access_exp', '1'));
  // This part isn't loaded yet: the player needs a new address, because the old one contains the expired token.
  await page.getByRole('slider', { name: '播放进度' }).fill('1000');
  await expect.poll(() => position(page)).toBeGreaterThan(1000);
  await expect(page.getByRole('button', { name: '暂停' })).toBeVisible();
});

test('repeated taps on play while the token is being renewed still start playback', async ({ page, person, site }) => {
  person.has(audible({ id: 'a' }));
  site.service.store.saveAudio('a', 'audio/wav', silence(60, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  const line = gate();
  // Holds the renewal, so that all three taps below fall into the time when no valid token is
  // there yet.
  site.service.faults.add({ path: 'auth/refresh', until: line.opened });
  await page.evaluate(() => localStorage.setItem('kestro_access_exp', '1'));
  // Each tap waits for a button of the given name. The button must therefore change at once,
  // before any sound is heard. The last tap asks for playback, and that wish has to count when the
  // token arrives.
  for (const name of ['播放', '暂停', '播放']) await page.getByRole('button', { name, exact: true }).tap();
  line.open();
  await expect.poll(() => position(page)).toBeGreaterThan(0);
  await expect(page.getByRole('button', { name: '暂停' })).toBeVisible();
});

test('unreadable audio shows a message, and playback can be started again', async ({ page, person, site }) => {
  person.has(audible({ id: 'a' }));
  site.service.store.saveAudio('a', 'audio/wav', silence(60, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  // The rule has no times, so attempts to read the audio keep failing until it is cleared. That
  // makes the message independent of how often the player tries by itself.
  site.service.faults.add({ path: 'agent/audio/a', status: 500 });
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await expect(page.getByText('暂时读不到这段音频，原音仍在')).toBeVisible();
  site.service.faults.clear();
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await expect.poll(() => position(page)).toBeGreaterThan(0);
});

test('pausing and starting again replaces a request for audio that gets no reply', async ({ page, person, site }) => {
  person.has(audible({ id: 'a' }));
  site.service.store.saveAudio('a', 'audio/wav', silence(60, 8000));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  // hit settles when the rule meets its request. Waiting for it makes sure that the unanswered
  // request is really under way before the pause. Because of times: 1 the next request is answered
  // normally.
  const asked = site.service.faults.add({ path: 'agent/audio/a', delayMs: 60_000, times: 1 }).hit;
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await asked;
  for (const name of ['暂停', '播放']) await page.getByRole('button', { name, exact: true }).tap();
  await expect.poll(() => position(page)).toBeGreaterThan(0);
});

for (const button of ['返回', '停止播放'])
  test(`leaving a recording cancels the download of its whole audio file: ${button}`, async ({ page, person, site }) => {
    // The file is shorter than the recording: iPhones know only the part of a recorder's file that they have read.
    person.has(audible({ id: 'a' }));
    // The recording has 500 sentences, 1200 seconds, but the file has just 60. The jump to 900
    // seconds further down thus goes beyond the file, which makes the page fetch all of it.
    site.service.store.saveAudio('a', 'audio/wav', silence(60, 8000));
    await person.open();
    await open(page, '新版本进度与发布安排');
    await tab(page, '转写');
    await page.getByRole('button', { name: '播放', exact: true }).tap();
    await expect.poll(() => position(page)).toBeGreaterThan(0);
    let isCancelled = false;
    // One piece is delivered and the stream is never closed, so the download stays open until
    // someone cancels it. The cancel callback is the only place that sets the flag.
    const body = new ReadableStream({ start: (file) => file.enqueue(silence(1)), cancel: () => void (isCancelled = true) });
    site.service.faults.add({ path: 'agent/audio/a', status: 200, body, times: 1 });
    // Must be waited for before the slider moves, or the response could be missed. The resource
    // type tells the fetch of the script from the requests that the audio element makes for the
    // same address.
    const begun = page.waitForResponse((response) => response.request().resourceType() === 'fetch' && response.url().includes('agent/audio/a'));
    await page.getByRole('slider', { name: '播放进度' }).fill('900');
    await begun;
    await settle(page);
    // Proves that the download is still running while the recording is open, so the cancellation
    // checked at the end comes from leaving or stopping.
    expect(isCancelled).toBe(false);
    // After the phone's own back key, playback goes on.
    if (button === '停止播放') await page.goBack();
    await page.getByRole('button', { name: button }).tap();
    await expect.poll(() => isCancelled).toBe(true);
  });

test('deleting the open recording asks with its title, and deletes no other one', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '留下', summary: '留' }, { id: 'b', title: '删掉', summary: '删' });
  await person.open();
  await open(page, '留下');
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await open(page, '删掉');
  const ask = async () => {
    await page.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '删除录音' }).tap();
    await expect(page.getByRole('dialog', { name: '确认删除「删掉」？' })).toBeVisible();
  };
  // Asks the service, not the screen, which recordings are left. A row that has merely been hidden
  // would not pass for a deletion.
  const left = () => site.service.shownRecords(person.phone).map(({ id }) => id);
  await ask();
  await page.locator('.kx-cfm-cancel').tap();
  await expect(page.locator('.kx-cfm-cancel')).toHaveCount(0);
  // Gives a wrongly sent deletion the time to arrive. Without this pause the check would run
  // before the service could have lost anything.
  await settle(page);
  expect(left()).toEqual(['a', 'b']);
  const line = gate();
  // Keeps the regeneration of the second recording unanswered until that recording is deleted. The
  // response is awaited from before the tap, so that the moment of its late arrival can't be
  // missed.
  site.service.faults.add({ path: 'records/b/reprocess', until: line.opened });
  const late = page.waitForResponse('**/reprocess');
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await ask();
  await page.locator('.kx-cfm-ok').tap();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('留下');
  await expect.poll(left).toEqual(['a']);
  // A request for the deleted recording that fails now shows no message on the next one.
  line.open();
  await late;
  await settle(page);
  // The message about the deletion must still be the last one. The text stays in the element after
  // it has disappeared, so a later message would show up here even if it were already gone.
  await expect(toast(page)).toHaveText('已删除');
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('.phone-rec-list')).toContainText('留下');
  await expect(page.locator('.phone-rec-list')).not.toContainText('删掉');
});

test('a transcript can be searched and corrected, and its speakers can be named', async ({ page, person, site }) => {
  person.has(meeting(60));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  const search = page.getByPlaceholder('搜索转写');
  await search.fill('预算');
  // During a search only sentences with a match are shown. In this sample they fit the indices 5,
  // 11, 17 and so on up to 59, which makes ten among 60 sentences.
  await expect(page.locator('.turn')).toHaveCount(10);
  // Goes one match back. From the first match that leads round to the last, hence 10/10.
  await search.press('Shift+Enter');
  await expect(page.getByText('10/10')).toBeVisible();
  // The transcript changes during the search.
  const stored = site.service.store.account(person.phone).records[0]!.final;
  // Removes the match in sentence 5. Nine are left, and the reader, who was at the last one, has
  // to stay at the last one: 9/9 instead of a number beyond the end.
  stored.segments = stored.segments!.map((said, index) => (index === 5 ? { ...said, text: '可以。' } : said));
  await page.evaluate(() => window.__kx_app.setActive('r1'));
  await expect(page.getByText('9/9')).toBeVisible();
  await search.press('Escape');
  // The end of the search shows the whole transcript, at the sentence that was found.
  await expect(page.locator('[data-i="59"]')).toBeInViewport();

  // Saving the names must not overwrite what another device has changed since the recording was opened.
  stored.metadata = { ...stored.metadata, view_lang: 'zh', speaker_names: { 说话人3: 'Bo' } };
  await page.getByRole('button', { name: '改名' }).tap();
  // The spaces around the name are there on purpose: the service must receive “Anna” without them.
  // The sheet is then closed and opened again without refilling, so the save also depends on the
  // kept draft.
  await page.getByLabel('说话人2').fill('  Anna  ');
  await page.getByRole('button', { name: '关闭' }).tap();
  await page.getByRole('button', { name: '改名' }).tap();
  await page.getByRole('button', { name: '保存' }).last().tap();
  await expect(page.getByText('说话人已更新')).toBeVisible();
  await expect(page.locator('.turn .h b').nth(1)).toHaveText('Anna');
  // Bo and view_lang were set by the other device, Anna on this page, and the template was there
  // from the start. Having all of them means that the save has merged its change into the newest
  // metadata.
  expect(site.service.shownRecords(person.phone)[0]!.metadata).toMatchObject({
    speaker_names: { 说话人2: 'Anna', 说话人3: 'Bo' },
    template: 'meeting',
    view_lang: 'zh',
  });

  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '编辑转写' }).tap();
  await page.getByLabel('编辑转写', { exact: true }).last().fill('我们决定用Kestrel来部署。');
  // Only the first save is refused. The second, after the editor has been reopened, goes through
  // without any rule being cleared.
  site.service.faults.add({ path: 'records/*', method: 'PATCH', status: 500, times: 1 });
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.getByText('保存失败')).toBeVisible();
  // The unsaved correction survives closing the editor.
  await page.getByRole('button', { name: '关闭' }).tap();
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '编辑转写' }).tap();
  await expect(page.getByLabel('编辑转写', { exact: true }).last()).toHaveValue('我们决定用Kestrel来部署。');
  await page.getByRole('button', { name: '保存' }).last().tap();
  await expect(page.getByText('加入专属词库，之后自动纠正？')).toBeVisible();
  for (const [name, bar] of [['转写', '.kx-zdt-playbar'], ['问答', '.kx-zchat-inbar']] as const) {
    await tab(page, name);
    const offer = (await page.locator('.kx-r8-snack').boundingBox())!;
    // The lower edge of the offer has to lie above the upper edge of the bar, on both tabs. An
    // offer that covered the play bar or the question field would make it unusable.
    expect(offer.y + offer.height).toBeLessThan((await page.locator(bar).boundingBox())!.y);
  }
  await tab(page, '纪要');
  await expect(page.locator('.kx-zdt-scr')).toContainText('我们决定用Kestrel来部署。');
  // On the list, the offer would cover the tabs.
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await expect(page.getByText('加入专属词库，之后自动纠正？')).toHaveCount(0, { timeout: 5000 });
});

test('a reader stays at their sentence while the transcript is translated, and returns to it after a search', async ({
  page, person, site,
}) => {
  const record = audible({ id: 'a', title: '会' });
  // Gives sentence 20 a word of its own. The search for it must yield a single translated match,
  // because the tap on .kx-tx-tr below fails if more than one element fits.
  record.segments![20] = { ...record.segments![20]!, text: '合同下周签。' };
  person.has(record);
  site.service.store.saveAudio('a', 'audio/wav', silence(1200, 8000));
  await person.open();
  await open(page, '会');
  await tab(page, '转写');
  const body = page.locator('.kx-zdt-scr');
  // Waits until no list of sentences is empty. Before that the area has little height, and
  // scrolling to its middle would lead nowhere.
  await expect(page.locator('.turns:empty')).toHaveCount(0);
  await body.evaluate((element) => element.scrollTo(0, element.scrollHeight / 2));
  const sentences = page.locator('[data-i]');
  const isRead = async (sentence: number) => expect(page.locator(`[data-i="${sentence}"]`)).toBeInViewport();
  // Finds the first sentence that begins below 150 pixels, out of reach of what lies over the
  // upper edge. Its place in the list serves as data-i afterwards, which is right only while all
  // sentences are in the document.
  const read = await sentences.evaluateAll((all) => all.findIndex((one) => one.getBoundingClientRect().top > 150));
  await page.getByRole('button', { name: '显示语言：原文' }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  await expect(page.locator('.kx-tx-tr').first()).toBeAttached();
  await isRead(read);

  const search = page.getByPlaceholder('搜索转写');
  await search.fill('预算');
  // Sentence 5 is the first match. The search takes the reader away from their place, so that
  // coming back to it after Escape is a real test.
  await isRead(5);
  await search.press('Escape');
  await isRead(read);
  // After a tap on a match, here on its translation, the search leads to that.
  await search.fill('合同');
  await page.locator('.kx-tx-tr').tap();
  // The translation belongs to sentence 20, which begins at 20 × 2.4 = 48 seconds. The tap also
  // replaces the place to return to: after the search, sentence 20 is shown and not the one read
  // before.
  expect(await position(page)).toBe(48);
  await search.press('Escape');
  await expect(sentences).toHaveCount(500);
  await isRead(20);
});

test('translations that take minutes don’t hold up the next recording, and one that waits is requested only while it is wanted', async ({
  page, person, site,
}) => {
  // The stored language makes a recording ask for its translations as soon as it is opened. The
  // fourth recording has no such setting and must not appear in the list of requests.
  const english = { summary: '纪要。', transcript: '原文。', metadata: { view_lang: 'en' } };
  person.has({ id: 'd', title: '丁会', summary: '丁的纪要。' });
  person.has({ id: 'a', title: '甲会', ...english }, { id: 'b', title: '乙会', ...english }, { id: 'c', title: '丙会', ...english });
  const asked: string[] = [];
  // Keeps the part after /records/, such as a/translate. Both kinds of request end with
  // “translate”, that for the minutes and that for the transcript, so a single test covers them.
  page.on('request', (request) => request.url().endsWith('translate') && asked.push(request.url().split('/records/')[1]!));
  const line = gate();
  site.service.faults.add({ method: 'POST', path: 'records/*', until: line.opened });
  await person.open();
  // The third recording is opened, left for the fourth and opened again. The first round needs no
  // way back, because the list is on screen at the start.
  for (const title of ['甲会', '乙会', '丙会', '丁会', '丙会']) {
    if (title !== '甲会') await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
    await open(page, title);
  }
  await expect(page.getByRole('button', { name: '翻译中…' })).toBeVisible();
  line.open();
  await expect(toast(page)).toHaveText('已切换至 English');
  await expect(page.locator('.kx-zdt-scr')).toContainText('[en] 纪要。');
  // The transcript of b is missing because its reader had left before that request was sent. c was
  // opened twice, yet each of its two requests appears once. d, without a language, has none.
  expect(asked).toEqual(['a/translate', 'a/transcript-translate', 'b/translate', 'c/translate', 'c/transcript-translate']);
});

test('the old minutes stay when regenerating them yields none', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '周五交付。', transcript: '嗯' });
  await person.open();
  await open(page, '会');
  // A successful reply that contains empty minutes. It differs from a failure: the page must
  // notice that there is nothing to show and keep what it has.
  const body = JSON.stringify({ ok: true, data: { summary: '', decisions: [], todos: [] } });
  site.service.faults.add({ path: 'records/a/reprocess', status: 200, body, headers: { 'Content-Type': 'application/json' } });
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await expect(toast(page)).toHaveText('这次没有整理出纪要，转写和原音都还在');
  await expect(page.locator('.kx-zdt-scr')).toContainText('周五交付。');
});

test('minutes that were regenerated without an answer are shown', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '旧的纪要。', transcript: '我们决定周五交付。' });
  await person.open();
  await open(page, '会');
  // The service writes the new minutes, but the page never hears of it. The sentence from the
  // transcript can replace the old minutes on screen only after the page has read the recording
  // again.
  site.service.faults.add({ path: 'records/a/reprocess', drop: 'reply' });
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await expect(page.locator('.z-para')).toContainText('我们决定周五交付。');
});

test('the editor of a long transcript opens at the sentence that was on screen', async ({ page, person }) => {
  // Each sentence contains its own index, so that any piece of the text tells where it comes from.
  const segments = Array.from({ length: 600 }, (_, index) => ({ speaker: 'A', text: `这是第 ${index} 句话，说的是别的事情。`, start_sec: index * 5 }));
  person.has({ title: '会', summary: '好', segments, transcript: segments.map(({ text }) => text).join('\n') });
  await person.open();
  await open(page, '会');
  await tab(page, '转写');
  const read = 400;
  await page.locator(`[data-i="${read}"]`).evaluate((sentence) => sentence.scrollIntoView());
  await editTranscript(page);
  // Measures two things: how far the field is scrolled, as a share of its whole height, and the
  // text that follows the cursor. Scrolling alone would let the first keystroke jump to a cursor
  // elsewhere.
  const { scrolled, begins } = await page.locator('#kx-tx-edit').evaluate((field: HTMLTextAreaElement) => ({
    scrolled: field.scrollTop / field.scrollHeight,
    begins: field.value.slice(field.selectionStart),
  }));
  // The first number after the cursor is the index of the sentence there. For a cursor just before
  // “这是第 398 句话” it is 398, which is 2 away from 400 and accepted.
  expect(Math.abs(Number(/\d+/.exec(begins)![0]) - read)).toBeLessThan(10);
  // With one digit, toBeCloseTo() allows a difference below 0.05. For 400 of 600 sentences the
  // share must lie between about 0.62 and 0.72.
  expect(scrolled).toBeCloseTo(read / 600, 1);
});

test('a corrected transcript is saved and shown even if regenerating the minutes fails', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '旧的话', segments: [{ speaker: 'A', text: '旧的话' }] });
  await person.open();
  await open(page, '会');
  await tab(page, '转写');
  const edit = async () => {
    await page.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '编辑转写' }).tap();
  };
  await edit();
  const field = page.locator('#kx-tx-edit').last();
  await field.fill('改过的话');
  // Only the regeneration fails. The correction itself is sent to another path and gets through,
  // so there is nothing left to undo when the editor is cancelled afterwards.
  site.service.faults.add({ path: 'records/a/reprocess', status: 500 });
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.getByText('保存失败')).toBeVisible();
  // The save button lost the focus while it was disabled: the focus must not leave the editor.
  await expect(page.getByRole('dialog', { name: /编辑转写/ })).toBeFocused();
  await page.getByRole('button', { name: '取消' }).tap();
  await expect(page.locator('.turn')).toContainText('改过的话');
  await edit();
  await expect(field).toHaveValue('改过的话');
});

test('a correction that was saved without an answer doesn’t clash with further corrections', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '第一句。第二句。' });
  await person.open();
  await open(page, '会');
  const field = page.locator('#kx-tx-edit');
  const save = page.getByRole('button', { name: '保存' });
  // The service stores the correction but its reply is lost. The page reports a failure although
  // its text has arrived, so its idea of the stored text is one step behind.
  site.service.faults.add({ path: 'records/a', method: 'PATCH', drop: 'reply' });
  await editTranscript(page);
  await field.fill('第一句改过。第二句。');
  await save.tap();
  await expect(toast(page)).toHaveText('保存失败');
  site.service.faults.clear();
  await page.getByRole('button', { name: '关闭' }).tap();

  // The dollar sign keeps out longer paths such as records/a/reprocess. The answer is awaited from
  // before the editor opens, and the text is filled in only after it has been handled, so that the
  // reply can't replace what was typed.
  const newest = answerTo(page, /records\/a$/);
  await editTranscript(page);
  await newest;
  await settle(page);
  await field.fill('第一句改过两次。第二句。');
  await save.tap();
  await expect(toast(page)).toHaveText('纪要已重新生成');
  // The page must recognise the stored text as its own earlier correction. Otherwise both versions
  // of the first sentence would count as changes to the original, and the reader would be asked to
  // choose.
  expect(site.service.shownRecords(person.phone)[0]!.transcript).toBe('第一句改过两次。第二句。');
});

test('text that is typed while a correction is being saved isn’t lost', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '第一句。\n第二句。' });
  await person.open();
  await open(page, '会');
  const field = page.locator('.overlay[data-kx-overlay="edit-transcript"] #kx-tx-edit');
  const save = page.locator('[data-kx-overlay="edit-transcript"] #kx-tx-save');
  const saving = gate();
  // The rule stays in place for the whole test. Once its gate is open it no longer delays
  // anything, so the later saves pass at once.
  site.service.faults.add({ method: 'PATCH', path: 'records/a', until: saving.opened });
  await editTranscript(page);
  await field.fill('第一句改。\n第二句。');
  await save.tap();
  // A second editor would start from the outdated transcript: it doesn't open until the correction is saved.
  await page.keyboard.press('Escape');
  await editTranscript(page);
  await expect(toast(page)).toHaveText('刚才的修改正在保存，请稍候');
  await expect(field).toHaveCount(0);
  saving.open();
  await expect(toast(page)).toHaveText('纪要已重新生成');

  const writing = gate();
  // The save has two steps, first the transcript and then the minutes. This holds the second one,
  // so that the third sentence is typed after the transcript was stored but before the save has
  // ended.
  site.service.faults.add({ path: 'records/a/reprocess', until: writing.opened, times: 1 });
  await editTranscript(page);
  await field.fill('第一句改。\n第二句改。');
  await save.tap();
  await expect(toast(page)).toHaveText('转写已保存 · 正在重新生成纪要…');
  await field.fill('第一句改。\n第二句改。\n第三句。');
  writing.open();
  await expect(toast(page)).toHaveText('纪要已重新生成');
  // The end of the first save must neither close the editor nor reset its text. It closes only
  // after a save that covers everything typed.
  await expect(field).toHaveValue('第一句改。\n第二句改。\n第三句。');
  await save.tap();
  await expect(field).toHaveCount(0);
  expect(site.service.shownRecords(person.phone)[0]!.transcript).toContain('第三句。');
});

test('“cancel” doesn’t undo a correction that is already being saved', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '第一句。' });
  await person.open();
  await open(page, '会');
  const field = page.locator('.overlay[data-kx-overlay="edit-transcript"] #kx-tx-edit');
  const line = gate();
  site.service.faults.add({ method: 'PATCH', path: 'records/a', until: line.opened });
  await editTranscript(page);
  await field.fill('第一句改。');
  await page.getByRole('button', { name: '保存' }).tap();
  // The editor closes, but the request is already on its way. Treating this as a discard would
  // leave the page with the old text while the service has the new one.
  await page.getByRole('button', { name: '取消' }).tap();
  line.open();
  await expect(toast(page)).toHaveText('纪要已重新生成');
  await editTranscript(page);
  await expect(field).toHaveValue('第一句改。');
});

test('a correction can’t be saved until the recording has been transcribed again', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '第一句。第二句。' });
  await person.open();
  await open(page, '会');
  const field = page.locator('.overlay[data-kx-overlay="edit-transcript"] #kx-tx-edit');
  const save = page.getByRole('button', { name: '保存' });
  await editTranscript(page);
  await field.fill('第一句改。第二句。');
  // This is the service's own object, not a copy. Its fields are changed below to play a new
  // transcription on the service, and it is read again at the end to see what was saved.
  const stored = site.service.store.account(person.phone).records[0]!.final;
  Object.assign(stored, { transcript: '', enrichment_status: 'processing', metadata: { asr_pending: true } });
  await save.tap();
  await expect(toast(page)).toHaveText('转写完成后才能修改');
  await expect(field).toHaveValue('第一句改。第二句。');

  Object.assign(stored, { transcript: '第一句。第二句更准。', enrichment_status: 'done', metadata: {} });
  await save.tap();
  await expect(field).toHaveCount(0);
  // Both sides are compared with “第一句。第二句。”, the text the editor started from. The reader changed
  // the first sentence, the new transcription the second, so both changes fit together without a
  // question.
  expect(stored.transcript).toBe('第一句改。第二句更准。');
});

test('speaker names that are typed while others are being saved aren’t lost', async ({ page, person, site }) => {
  person.has(meeting(60));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  const sheet = page.locator('.overlay[data-kx-overlay="spkrename"]');
  const rename = () => page.getByRole('button', { name: '改名' }).tap();
  const save = () => sheet.getByRole('button', { name: '保存' }).tap();
  const names = () => site.service.shownRecords(person.phone)[0]!.metadata!.speaker_names;
  const lines = [gate(), gate()];
  // Each rule serves one request because of times: 1. The first save waits at the first gate and
  // the second at the other, so the two can be answered separately.
  for (const { opened } of lines) site.service.faults.add({ method: 'PATCH', path: 'records/*', until: opened, times: 1 });
  await rename();
  await sheet.getByLabel('说话人1').fill('Anna');
  await save();
  await sheet.getByLabel('说话人2').fill('Bo');
  lines[0]!.open();
  await expect(toast(page)).toHaveText('说话人已更新');
  await expect(sheet.getByLabel('说话人2')).toHaveValue('Bo');
  // Bo was typed after the save had begun, so the first request must not contain it. It is still
  // in the field, as checked above, and goes out with the second save.
  expect(names()).toEqual({ 说话人1: 'Anna' });

  // A new sheet would start from outdated names: it doesn't open until they are saved.
  await save();
  await sheet.getByLabel('说话人3').fill('Cy');
  await page.keyboard.press('Escape');
  // The phone may kill the page before they have arrived.
  expect(await storedTexts(page)).toMatch(/"Bo".*"Cy"/);
  await rename();
  await expect(toast(page)).toHaveText('刚才的修改正在保存，请稍候');
  lines[1]!.open();
  await expect(toast(page)).toHaveText('说话人已更新');
  await rename();
  // Cy came too late for the second save and was left behind when the sheet closed. It must return
  // from the stored draft once the sheet may open again.
  await expect(sheet.getByLabel('说话人3')).toHaveValue('Cy');
  await save();
  await expect(sheet).toHaveCount(0);
  expect(names()).toEqual({ 说话人1: 'Anna', 说话人2: 'Bo', 说话人3: 'Cy' });
});

test('unsaved speaker names survive a reload, until “cancel” discards them', async ({ page, person, context }) => {
  person.has(meeting(10, { title: '会' }));
  await person.open();
  await open(page, '会');
  // Works on the given window, by default the first. It goes to the transcript itself, because a
  // reload or a new window doesn't have to begin there.
  const rename = async (window = page) => {
    await tab(window, '转写');
    await window.getByRole('button', { name: '改名' }).tap();
  };
  const field = page.getByLabel('说话人2');
  await rename();
  // A page of the same context shares its localStorage with the first one. Both windows therefore
  // write to the same drafts, as two tabs of one browser do.
  const other = await context.newPage();
  await person.signInOn(other);
  await other.goto('/odalen/app/');
  await open(other, '会');
  await rename(other);
  await other.getByLabel('说话人1').fill('Anna');
  // A window sees what another one has stored with a delay, and would overwrite it until then.
  await expect.poll(() => storedTexts(page)).toContain('Anna');
  await field.fill('Bo');
  await other.close();
  await page.reload();
  await rename();
  await expect(field).toHaveValue('Bo');
  // Each name was typed in a different window. Both survive only if a window adds its own name to
  // the stored draft instead of writing back the whole sheet as it knows it.
  await expect(page.getByLabel('说话人1')).toHaveValue('Anna');
  await page.getByRole('button', { name: '取消' }).tap();
  await expect(field).toHaveCount(0);
  await rename();
  await expect(field).toHaveValue('');
});

test('the transcript editor starts with the newest text, and an unsaved correction survives a reload', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '旧的话' });
  await person.open();
  await open(page, '会');
  // The page has read the recording already, so what it holds is outdated now. The editor can show
  // this text only if it asks the service when it opens.
  site.service.store.account(person.phone).records[0]!.final.transcript = '在别处改过的话';
  const edit = async () => {
    await page.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '编辑转写' }).tap();
  };
  await edit();
  const field = page.locator('#kx-tx-edit');
  await expect(field).toHaveValue('在别处改过的话');
  await field.fill('改到一半');
  // The text is stored while it is being typed: a page that is killed can't store it any more.
  await expect.poll(() => storedTexts(page)).toContain('改到一半');
  await page.reload();
  await expect(page.getByRole('heading', { level: 1, name: '会' })).toBeVisible();
  await edit();
  await expect(field).toHaveValue('改到一半');
});

test('closing an unchanged transcript editor keeps the unsaved correction of another window', async ({ page, person, context }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '旧的话' });
  await person.open();
  await open(page, '会');
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await open(other, '会');
  await editTranscript(other);
  // The order matters: the other window opens its editor while no draft exists, and the draft is
  // written here afterwards. That window then holds the old text when it is closed.
  await editTranscript(page);
  await page.locator('#kx-tx-edit').fill('改到一半');
  await page.reload();
  // Waits until the other window can see the draft. Closing its editor earlier could not show
  // whether it would delete a draft it knows of.
  await expect.poll(() => storedTexts(other)).toContain('改到一半');
  await other.keyboard.press('Escape');
  await expect(other.locator('#kx-tx-edit')).toHaveCount(0);
  await editTranscript(page);
  await expect(page.locator('#kx-tx-edit')).toHaveValue('改到一半');
});

test('corrections of two devices are merged; deleting the recording discards unsaved text; sign-out closes the editor', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '第一句。第二句。第三句。' }, { id: 'b', title: '另一个会' });
  await person.open();
  await open(page, '会');
  const field = page.locator('.overlay[data-kx-overlay="edit-transcript"] #kx-tx-edit');
  await editTranscript(page);
  await field.fill('第一句改过。第二句。第三句。');
  // Sentence 3 changes on the service while sentence 1 is being changed here. No sentence was
  // changed by both sides, so the texts are merged without asking.
  site.service.store.account(person.phone).records[0]!.final.transcript = '第一句。第二句。第三句也改过。';
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.getByText('纪要已重新生成')).toBeVisible();
  // Line breaks are removed before comparing, since only the sentences matter here and not how
  // they are divided into lines.
  expect(site.service.shownRecords(person.phone)[0]!.transcript!.replace(/\n/g, '')).toBe('第一句改过。第二句。第三句也改过。');

  await editTranscript(page);
  await field.fill('第一句由我改。第二句。第三句也改过。');
  site.service.store.account(person.phone).records[0]!.final.transcript = '第一句在别处改。第二句。第三句也改过。';
  // Now both sides have changed the first sentence, each in its own way. The page can't decide
  // that and has to ask, naming the recording and offering both versions.
  await page.getByRole('button', { name: '保存' }).tap();
  const question = page.getByRole('dialog', { name: '「会」在别处也改过' });
  await question.getByRole('radio', { name: '我的：「第一句由我改。」' }).check();
  await question.getByRole('button', { name: '保存' }).tap();
  await expect(field).toHaveCount(0);
  expect(site.service.shownRecords(person.phone)[0]!.transcript!.replace(/\n/g, '')).toBe('第一句由我改。第二句。第三句也改过。');

  await editTranscript(page);
  await field.fill('改到一半');
  await page.keyboard.press('Escape');
  // No polling here: by the time the editor closes, the text must be in the storage. This also
  // makes sure that there is a draft which the deletion below can remove.
  expect(await storedTexts(page)).toContain('改到一半');
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '删除录音' }).last().tap();
  await page.locator('.kx-cfm-ok').tap();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('另一个会');
  await expect.poll(() => storedTexts(page)).not.toContain('改到一半');

  await editTranscript(page);
  await field.fill('还在改');
  await page.evaluate(() => window.KestroAuth.logout());
  await expect(field).toHaveCount(0);
});

test('after a look at another screen, minutes and transcript are where their reader left them', async ({ page, person }) => {
  person.has(meeting(200, { title: '周会' }));
  await person.open();
  await open(page, '周会');
  const body = page.locator('.kx-zdt-scr');
  const top = () => body.evaluate((element) => Math.round(element.scrollTop));
  for (const name of ['纪要', '转写']) {
    await tab(page, name);
    // The content must be at least 300 pixels taller than its frame. While it is still being
    // drawn, the browser would limit the scrolling to a smaller value, and the place to return to
    // would be meaningless.
    await expect.poll(() => body.evaluate((element) => element.scrollHeight - element.clientHeight)).toBeGreaterThan(300);
    await body.evaluate((element) => element.scrollTo(0, 300));
    // Scroll events are delivered with a frame. Leaving the screen at once could come before the
    // page has noticed the new position.
    await frames(page, 2);
    const before = await top();
    await page.evaluate(() => window.__kxNavigateTo('vocab'));
    await expect(body).toBeHidden();
    await page.goBack();
    await expect(body).toBeVisible();
    await expect.poll(top).toBe(before);
  }
});

test('playback can be stopped on every screen; deleting its recording or making a new one ends it', async ({ page, person, site }) => {
  person.has(audible({ id: 'a', title: '甲会' }), audible({ id: 'b', title: '乙会' }));
  for (const id of ['a', 'b']) site.service.store.saveAudio(id, 'audio/wav', silence(600, 8000));
  await person.open();
  const stop = page.getByRole('button', { name: '停止播放' });
  // Starts playback and returns to the list without stopping it. The stop button is absent on the
  // playing recording's own screen and appears only after leaving it; both are checked, so callers
  // can rely on sound that is still playing.
  const leavePlaying = async (title: string) => {
    await open(page, title);
    await tab(page, '转写');
    await page.getByRole('button', { name: '播放', exact: true }).tap();
    await expect(stop).toHaveCount(0);
    await page.goBack();
    await expect(stop).toBeVisible();
  };
  await leavePlaying('甲会');
  await stop.tap();
  await expect(stop).toHaveCount(0);

  await leavePlaying('甲会');
  await open(page, '乙会');
  await stop.tap();
  await expect(stop).toHaveCount(0);
  await page.goBack();

  await leavePlaying('甲会');
  // Opens the recording that is being played, since the deletion in the menu applies to the one on
  // screen. The next recording is shown afterwards, and a stop button there would belong to sound
  // that no longer has a recording.
  await open(page, '甲会');
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '删除录音' }).tap();
  await page.locator('.kx-cfm-ok').tap();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('乙会');
  await expect(stop).toHaveCount(0);
  await page.goBack();

  await leavePlaying('乙会');
  await page.getByRole('button', { name: '开始录音' }).first().tap();
  await expect(page.locator('html')).toHaveClass(/is-recording/);
  await expect(stop).toHaveCount(0);
});

test('playing a recording that was deleted on another device shows that it no longer exists', async ({ page, person, site }) => {
  person.has(audible({ id: 'gone', title: '甲会' }));
  await person.open();
  await open(page, '甲会');
  // Empties the service's list in place. The page keeps showing what it read before and finds out
  // about the deletion only when it asks for the audio.
  site.service.store.account(person.phone).records.length = 0;
  await tab(page, '转写');
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await expect(toast(page)).toHaveText('这条录音已经在别处删除了');
});

for (const [kind, metadata] of [
  ['recording', { audio_path: 'a' }],
  ['recording without sound', {}],
  ['conversation', { source: 'conversation' }],
] as const) {
  test(`a sentence of the minutes leads to its source in the transcript: ${kind}`, async ({ page, person }) => {
    // Replaces all metadata of the sample meeting instead of adding to it. The three cases thus
    // differ in exactly these fields: sound, no sound, or a conversation.
    person.has({ ...meeting(500, { id: 'a' }), metadata });
    await person.open();
    // The recording has to be active before the screen changes, hence the await inside the page.
    await page.evaluate(async () => {
      await window.__kx_app.setActive('a');
      window.__kxNavigateTo('summary');
    });
    await page.getByRole('button', { name: '查看原文' }).nth(1).tap();
    await page.locator('[data-zdt="tracesrc"]').press('Enter');
    await expect(page.locator('[aria-current]')).toContainText('弱网下会重复提交，测试那边已经能稳定复现了。');
    await expect(page.locator('[aria-current]')).toBeInViewport();
    // Keyboard users and screen readers continue at the source.
    await expect(page.locator('[aria-current]')).toBeFocused();
  });
}

test('a reader who scrolls on while the source of a sentence is being found stays there', async ({ page, person, site }) => {
  person.has(meeting(60, { id: 'a', title: '会' }));
  await person.open();
  await open(page, '会');
  const line = gate();
  site.service.faults.add({ path: 'records/a/trace', until: line.opened });
  await page.getByRole('button', { name: '查看原文' }).first().tap();
  await expect(page.locator('.z-tracecard')).toBeInViewport({ ratio: 1 });
  const map = page.locator('.kx-mindmap-svg');
  // Plays the reader who scrolls on. The card was fully in view before, so a page that jumps to
  // the source after the reply would have to leave the map, which the last check would notice.
  await map.scrollIntoViewIfNeeded();
  line.open();
  await expect(page.locator('.z-tracecard')).toContainText('首页已经完成');
  // A scroll that is animated or starts a little later needs some frames to show. Checking at once
  // could pass before the page had moved.
  await frames(page, 30);
  await expect(map).toBeInViewport({ ratio: 1 });
});

test('malformed fields of a recording are left out, and all others are shown', async ({ page, person, site }) => {
  const odd = {
    id: 'a', title: 42, summary: 7, transcript: 5,
    decisions: [{ title: '周五发布' }, null],
    todos: [null, '写说明'],
    segments: [{ speaker: 1, text: '好' }, null],
    metadata: { speaker_names: { 1: 5 }, mindmap: { root: { label: '图', children: [null, { label: '枝' }] } } },
  };
  // The type doesn't allow such values, so the cast goes through unknown. What comes from a
  // service is not checked by the compiler, and this is what the screen must withstand.
  person.has(odd as unknown as Recording);
  const answer = (data: object) => ({ status: 200, body: JSON.stringify({ ok: true, data }) });
  site.service.faults.add({ path: 'records/a/chapters', ...answer({ chapters: [null, { title: '开场', start_sec: null }] }) });
  site.service.faults.add({ path: 'agent/runs', ...answer({ runs: [null, { id: 'r', pending_approvals: [{ id: 1, args: null }] }] }) });
  await person.open();
  // The title is the number 42 and is shown as text. Among the other fields, each null entry is
  // dropped while its neighbours stay, as the list of texts below shows.
  await open(page, '42');
  for (const text of ['周五发布', '写说明', '开场', '待确认草稿']) await expect(page.locator('.kx-zdt-scr')).toContainText(text);
  // No item can be used for the transcript, but the labels of the map are well-formed. 枝 must
  // still become “branch”: one unusable part must not spoil the whole reply.
  site.service.faults.add({ path: 'records/a/transcript-translate', ...answer({ items: [7, null], mind_map: { 枝: 'branch' } }) });
  await page.getByRole('button', { name: /显示语言/ }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  await expect(page.locator('.kx-mindmap-svg')).toContainText('branch');
  await page.getByRole('tab', { name: '转写' }).tap();
  await expect(page.locator('.kx-zdt-segwrap')).toContainText('好');
});

test('an unsent question about a recording survives a change of tabs and a reload', async ({ page, person }) => {
  person.has(meeting(5, { id: 'a', title: '会' }));
  await person.open();
  await open(page, '会');
  await tab(page, '问答');
  const field = page.getByPlaceholder('问这段录音…');
  await field.fill('谁负责');
  // Safari's event when Enter only chooses a candidate of the input method: it must not send the question.
  await field.dispatchEvent('keydown', { key: 'Enter', keyCode: 229 });
  await tab(page, '转写');
  await tab(page, '问答');
  await expect(field).toHaveValue('谁负责');
  await page.reload();
  await tab(page, '问答');
  await expect(field).toHaveValue('谁负责');
  // Puts the cursor behind the restored text. What is typed next is then appended, which gives
  // “谁负责发布？”.
  await field.press('End');
  await page.keyboard.type('发布？');
  await field.press('Enter');
  await expect(field).toHaveValue('');
  await expect(page.locator('.kx-zchat-row.user')).toHaveText('谁负责发布？');
});

test('a recording that is opened before the code of its screen has loaded shows a progress bar too', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '甲会', summary: '甲的纪要。' });
  // An empty function until the promise below puts its resolver here. It needs this first value
  // because the compiler can't see that the assignment takes place at once.
  let fetchScreen = () => {};
  const wanted = new Promise<void>((resolve) => (fetchScreen = resolve));
  // Holds the scripts whose names begin with later- or detail- until the test calls fetchScreen().
  // The list works without them, so a tap can come before the screen's code is there.
  await page.route(/(later|detail)-[^/]*\.js/, (route) => wanted.then(() => route.continue()));
  const line = gate();
  site.service.faults.add({ path: 'records/a', until: line.opened });
  await person.open();
  // The helper open() is of no use here: it waits for a tab that the screen can't enable before
  // its code and the recording have arrived.
  await page.locator('.phone-rec-list').getByText('甲会').tap();
  await expect(page.locator('.phone-view.active')).toHaveAttribute('data-proto-state', 'summary');
  fetchScreen();
  await expect(page.getByRole('progressbar', { name: '正在打开录音' })).toBeVisible();
  line.open();
  await expect(page.locator('.kx-zdt-scr')).toContainText('甲的纪要。');
});

test('a mind map that failed to load can be retried; one that the service doesn’t have yet is waited for', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好' });
  await person.open();
  site.service.faults.add({ path: 'records/a/mindmap', status: 404 });
  await open(page, '会');
  const retry = page.getByRole('button', { name: '导图加载失败 · 点此重试' });
  await expect(retry).toBeVisible();
  site.service.faults.clear();
  // The refusal is in the body while the status is 200. The page has to read the reply to see that
  // the map is merely not ready, and must then wait instead of offering another attempt.
  const asked = site.service.faults.add({ path: 'records/a/mindmap', ...refusal(200, 'NOT_READY', 'no map yet') }).hit;
  await retry.tap();
  await asked;
  await settle(page);
  await expect(page.getByText('导图生成中…')).toBeVisible();
});

test('a missing mind map is requested until it exists, but only while its recording is on screen', async ({ page, person, site }) => {
  const record = meeting(5);
  // The sample's metadata is left out at first and put back later. The map appears only after
  // that, so the metadata is evidently where the service finds it.
  const stored: { final: Recording } = { final: { ...record, id: 'a', title: '会', metadata: {} } };
  site.service.store.account(person.phone).records.push(stored);
  site.service.faults.add({ path: 'records/a/mindmap', status: 500 });
  // Must come before the app starts, so that its timers run on the controlled clock. The waiting
  // times between requests can then be skipped.
  await page.clock.install();
  await person.open();
  await open(page, '会');
  await expect(page.getByText('导图加载失败')).toBeVisible();
  site.service.faults.clear();
  stored.final = { ...stored.final, metadata: record.metadata };
  // Runs the timers of five seconds without waiting that long. The map that failed to load is
  // thereby requested again, with no tap by the reader.
  await page.clock.runFor(5000);
  await expect(page.locator('.kx-mindmap-svg')).toContainText('周三之前完成离线上传');

  // The map of new minutes is waited for as well.
  stored.final = { ...stored.final, metadata: {}, summary: '别的纪要' };
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  const asked = () => site.service.log.filter(({ path }) => path === 'records/a/mindmap').length;
  // The count so far, taken before the recording is reopened. Only requests beyond it show that
  // the page asks for the new map.
  const askedForFirst = asked();
  await open(page, '会');
  await expect(page.getByText('导图生成中…')).toBeVisible();
  await expect.poll(asked).toBeGreaterThan(askedForFirst);
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  // The last request may still be under way.
  await settle(page);
  const before = asked();
  // A minute of timers passes with the list on screen. If the page were still asking, the number
  // of requests would rise within this time.
  await page.clock.runFor(60_000);
  await settle(page);
  expect(asked()).toBe(before);
});

test('arrow keys choose a template for the minutes, and move playback in a long recording by five seconds', async ({ page, person }) => {
  person.has(audible({ duration_sec: 10_800 }));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await page.getByRole('button', { name: '会议纪要模板' }).tap();
  await page.getByRole('radio', { name: '会议纪要' }).focus();
  await page.keyboard.press('ArrowDown');
  await expect(page.getByRole('radio', { name: '客户拜访', checked: true })).toBeFocused();
  await page.keyboard.press('Escape');
  await tab(page, '转写');
  await page.getByRole('slider', { name: '播放进度' }).press('ArrowRight');
  expect(await position(page)).toBe(5);
  await expect(page.getByRole('button', { name: '播放', exact: true })).toBeVisible();

  // A call takes the finger off the slider.
  const slider = page.getByRole('slider', { name: '播放进度' });
  const { x, y, width, height } = (await slider.boundingBox())!;
  // Playwright's touch screen can only tap. A touch that moves and is then cancelled by the system
  // has to be sent through the browser's debugging protocol, which Chromium provides.
  const session = await page.context().newCDPSession(page);
  // The second point is in the middle of the slider, which stands for about 0.5 × 10,800 = 5400
  // seconds. The limit of 5000 below leaves room for the edges of the track.
  for (const [type, share] of [['touchStart', 0.2], ['touchMove', 0.5]] as const) {
    await session.send('Input.dispatchTouchEvent', { type, touchPoints: [{ x: x + width * share, y: y + height / 2 }] });
  }
  await expect.poll(() => position(page)).toBeGreaterThan(5000);
  await session.send('Input.dispatchTouchEvent', { type: 'touchCancel', touchPoints: [] });
  // The finger was taken away and not lifted, so the drag doesn't count. Playback returns to the 5
  // seconds that the arrow key had set.
  await expect.poll(() => position(page)).toBe(5);
  await expect(slider).toHaveValue('5');

  // Leaving the screen in the middle of a drag ends the drag.
  await page.getByRole('slider', { name: '播放进度' }).evaluate((track: HTMLInputElement) => {
    // Sets the value with an input event but no change event, as it is while a finger still holds
    // the slider. The display follows to 900, yet the drag has not been completed.
    track.value = '900';
    track.dispatchEvent(new Event('input'));
  });
  expect(await position(page)).toBe(900);
  await page.goBack();
  await open(page, '新版本进度与发布安排');
  await tab(page, '转写');
  expect(await position(page)).toBe(5);
});

test('arrow keys switch between the tabs of a recording; leaving the transcript ends its search', async ({ page, person }) => {
  person.has(meeting(20));
  await person.open();
  await open(page, '新版本进度与发布安排');
  await page.getByRole('tab', { name: '纪要' }).focus();
  await page.keyboard.press('ArrowRight');
  await expect(page.getByRole('tab', { name: '转写', selected: true })).toBeFocused();
  await page.getByPlaceholder('搜索转写').fill('预算');
  // With a list, the number of elements must match too. Among 20 sentences the word fits at 5, 11
  // and 17, which makes three marks.
  await expect(page.locator('mark')).toHaveText(['预算', '预算', '预算']);
  await tab(page, '纪要');
  await tab(page, '转写');
  await expect(page.getByPlaceholder('搜索转写')).toHaveValue('');
  await expect(page.locator('.z-spk')).toHaveCount(20);
  await page.getByPlaceholder('搜索转写').fill('预算');
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await open(page, '新版本进度与发布安排');
  await expect(page.getByPlaceholder('搜索转写')).toHaveValue('');
});

// Two ways to see the chapters again: leaving the recording and opening it anew, or just changing
// tabs. The type at the end gives the callbacks their parameter type.
for (const [what, reopen] of [
  ['recording is', async (page) => {
    await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
    await open(page, '会');
  }],
  ['minutes are', async (page) => {
    await tab(page, '转写');
    await tab(page, '纪要');
  }],
] as [string, (page: Page) => Promise<void>][]) {
  test(`chapters that failed to load are requested again when the ${what} reopened`, async ({ page, person, site }) => {
    const record = meeting(40);
    person.has({ ...record, id: 'a', title: '会', metadata: { ...record.metadata, speaker_names: { 说话人1: '小林' } } });
    await person.open();
    const refused = site.service.faults.add({ path: 'records/a/chapters', status: 404 }).hit;
    await open(page, '会');
    await refused;
    const chapters = page.locator('[data-zdt-chrows] li');
    // Without a reply the page still shows three chapters. Once the service answers there are
    // eight, so the number tells which of the two is on screen.
    await expect(chapters).toHaveCount(3);
    site.service.faults.clear();
    await reopen(page);
    await expect(chapters).toHaveCount(8);
    await expect(chapters.first()).toContainText('小林');
  });
}

test('a slow second tap on a recording completes no todo in the minutes that it opens', async ({ page, person }) => {
  person.has(...Array.from({ length: 12 }, (_, index) => ({ id: `r${index}`, title: `会 ${index}`, summary: '好', todos: [{ title: '写周报' }] })));
  await person.open();
  await open(page, '会 0');
  const tick = page.getByRole('checkbox', { name: '完成' });
  // Notes where the checkbox will be before returning to the list. The two taps then hit this very
  // point: the first on a row of the list, the second where the checkbox has appeared.
  const { x, y, width, height } = (await tick.boundingBox())!;
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('.kx-rl-row').last()).toBeVisible();
  // The function is the condition that the first tap must lead to. If no row were at this point,
  // no checkbox would appear and the test would fail instead of passing for no reason.
  await tapTwice(page, [x + width / 2, y + height / 2], 450, () => expect(tick).toBeVisible());
  await settle(page);
  await expect(tick).not.toBeChecked();
});

test('a slow second tap on a chapter near the lower edge doesn’t hit the play bar that the first has opened', async ({ page, person, site }) => {
  const record = meeting(40);
  site.service.store.saveAudio('a', 'audio/wav', silence(96, 8000));
  person.has({ ...record, id: 'a', title: '会', metadata: { ...record.metadata, audio_path: 'audio' } });
  await person.open();
  await open(page, '会');
  const chapter = page.locator('[data-seek]').first();
  await chapter.evaluate((row) => {
    const { top, height } = row.getBoundingClientRect();
    // Scrolls until the middle of the row is at 812. With its top at 900 and a height of 40, it
    // scrolls by 900 + 20 − 812 = 108, and the middle moves from 920 to 812. Both taps go to that
    // height.
    row.closest('.kx-zdt-scr')!.scrollTop += top + height / 2 - 812;
  });
  await settle(page);
  const play = page.getByRole('button', { name: '播放', exact: true });
  await tapTwice(page, [195, 812], 450, () => expect(play).toBeVisible());
  await settle(page);
  // A second tap that hit the bar would have started playback, and the button would be called 暂停.
  await expect(play).toBeVisible();
});

test('a slow second tap that closes the source of a sentence completes no todo', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '我们决定下周一发布新版本。', transcript: '好', todos: [{ title: '写周报' }] });
  await person.open();
  await open(page, '会');
  site.service.faults.add({ path: 'records/a/trace', status: 500 });
  await page.getByRole('button', { name: '查看原文' }).first().tap();
  const close = page.getByRole('button', { name: '收起' });
  const { x, y, width, height } = (await close.boundingBox())!;
  // For a moment, all taps on moved todos are ignored.
  const seen = async () => {
    await expect(close).toHaveCount(0);
    await expect(page.locator('[data-zdt-todos]')).not.toHaveCSS('pointer-events', 'none');
  };
  await tapTwice(page, [x + width / 2, y + height / 2], 550, seen);
  await settle(page);
  await expect(page.getByRole('checkbox', { checked: true })).toHaveCount(0);
});

test('a todo can be assigned, dated and completed; a change that the service refuses is undone', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', todos: [{ title: '写周报' }] });
  await person.open();
  await open(page, '会');
  // The horizontal position of the “today” button. When the button before it disappears, this one
  // must not slide into its place, where a second tap would set a date.
  const place = async () => (await page.getByRole('button', { name: '今天' }).boundingBox())!.x;
  const before = await place();
  await page.getByRole('button', { name: '指给我' }).press('Enter');
  // The focused button has disappeared: the focus moves to its todo.
  await expect(page.getByRole('listitem').filter({ hasText: '写周报' })).toBeFocused();
  // A second tap there sets no date.
  expect(await place()).toBeCloseTo(before, 0);
  await page.getByRole('button', { name: '明天' }).tap();
  await expect(page.locator('[data-zdt-todos]')).toContainText(/我\s*明天/);
  const line = gate();
  // The change is refused, but only after the gate opens. In between, the checkbox must show as
  // ticked already, before the service has agreed; afterwards the tick is taken back.
  site.service.faults.add({ path: 'workspace/todos/*', status: 500, until: line.opened });
  const tick = page.getByRole('checkbox', { name: '完成' });
  await tick.tap();
  await expect(tick).toBeChecked();
  line.open();
  await expect(tick).not.toBeChecked();
  // After the failure, the recording is read again.
  await expect(toast(page)).toHaveText('操作失败，请重试');
  await settle(page);

  // The minutes were regenerated on another device: another todo has this one's index now.
  site.service.faults.clear();
  site.service.store.account(person.phone).records[0]!.final.todos = [{ title: '订酒店' }, { title: '写周报' }];
  await tick.tap();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeChecked();
  await expect(page.getByRole('checkbox', { name: '订酒店' })).not.toBeChecked();
});

test('who ticks todos while the minutes are being translated stays there', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', transcript: '好', todos: Array.from({ length: 20 }, (_, index) => ({ title: `第${index}件` })) });
  await person.open();
  await open(page, '会');
  const line = gate();
  site.service.faults.add({ path: 'records/a/translate', until: line.opened });
  await page.getByRole('button', { name: /显示语言/ }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  const tick = page.locator('[data-zttick="a:15"]');
  await tick.tap();
  // Measured after the tap and before the translation arrives, so that a scroll caused by the tap
  // itself isn't counted as a jump.
  const { y } = (await tick.boundingBox())!;
  line.open();
  await expect(page.getByRole('checkbox', { name: '[en] 第15件' })).toBeFocused();
  expect((await tick.boundingBox())!.y).toBe(y);
});

test('taps on todos are ignored for a moment when they have moved, but not when they appear', async ({ page, person, site }) => {
  person.has({ title: '首' }, { id: 'a', title: '会', todos: ['写周报', '订酒店', '打电话'].map((title) => ({ title })) });
  await person.open();
  /** Whether taps hit the todos when this number of them is first shown. */
  const hits = await page.evaluateHandle(() => {
    const found: { [count: number]: boolean } = {};
    const look = () => {
      const ticks = document.querySelectorAll('[data-zttick]');
      if (ticks[0]) found[ticks.length] ??= getComputedStyle(ticks[0]).pointerEvents !== 'none';
    };
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
    return found;
  });
  await open(page, '会');
  await page.getByRole('button', { name: '返回' }).tap();
  const line = gate();
  site.service.faults.add({ path: 'records/a', until: line.opened });
  await open(page, '会');
  // Another device has deleted the first one.
  site.service.store.account(person.phone).records[1]!.final.metadata = { todo_status: { 0: 'deleted' } };
  line.open();
  // The three that appeared with the screen could be tapped at once. When the list shrank to two,
  // taps were blocked, since a finger already on its way could hit the wrong one.
  await expect.poll(() => hits.jsonValue()).toEqual({ 3: true, 2: false });
});

test('todos that stay in place when the minutes above them grow can be ticked at once', async ({ page, person, site }) => {
  await page.clock.install();
  person.has({ id: 'a', title: '会', summary: '好', transcript: '好', todos: Array.from({ length: 20 }, (_, index) => ({ title: `第${index}件` })) });
  await person.open();
  await open(page, '会');
  const tick = page.getByRole('checkbox').last();
  await tick.scrollIntoViewIfNeeded();
  const summary = '很长的概览'.repeat(50);
  site.service.store.account(person.phone).records[0]!.final.summary = summary;
  // Stops the page's clock at a moment ahead of now. Timers no longer fire after that, so a block
  // of taps, once set, would never end and the tap below would fail.
  await page.clock.pauseAt(Date.now() + 10_000);
  await setHidden(page, false);
  await expect(page.locator('.z-para')).toContainText(summary);
  // While the clock stands still, ignored taps stay ignored.
  await tick.tap();
  await expect(tick).toBeChecked();
});

test('a tap on a failed answer repeats the question, which the service works on only once', async ({ page, person, site }) => {
  person.has({ title: '会', summary: '好' });
  await person.open();
  await open(page, '会');
  await tab(page, '问答');
  site.service.faults.add({ path: 'agent/chat/stream', status: 503, times: 1 });
  // Breaks off the next answer after two events. The setting is shared with the running service,
  // so it is deleted as soon as the break has been seen; later answers would end early too.
  interruption.afterEvents = 2;
  await page.getByPlaceholder('问这段录音…').fill('谁来做？');
  await page.getByRole('button', { name: '发送' }).tap();
  const failed = page.getByText('出错：chat 503（点此重试）');
  await expect(failed).toBeVisible();
  // Types a new question before the failed one is repeated. Repeating has to use the old question
  // and leave this text in the field, which is checked after the reload.
  await page.getByPlaceholder('问这段录音…').fill('什么时候');
  await failed.tap();
  await expect(page.getByText('出错：网络不稳（点此重试）')).toBeVisible();
  delete interruption.afterEvents;
  // The unanswered question survives a reload.
  await page.reload();
  await tab(page, '问答');
  await page.getByText('出错：回答中断（点此重试）').tap();
  await expect(page.getByText('你问的是：“谁来做？”')).toBeVisible();
  // The first attempt was refused with 503 before any work began. The second was begun and
  // interrupted, and the third tap has to pick up that same work instead of starting it again,
  // hence one run.
  expect(workOf(site.service.store.account(person.phone)).runs).toHaveLength(1);
  await expect(page.getByPlaceholder('问这段录音…')).toHaveValue('什么时候');
  await expect(page.getByText('《会》')).toBeVisible();
  await expect(page.locator('.kx-zchat-row.ai')).toHaveAttribute('aria-busy', 'false');
  // A question whose answer was on screen is no longer stored.
  await page.reload();
  await tab(page, '问答');
  await expect(page.locator('.kx-zchat-scr')).toContainText('问我关于这次录音的任何问题');
});

test('an answer that breaks off half-way stays on screen, and its question can be repeated', async ({ page, person, site }) => {
  person.has({ title: '会', summary: '好' });
  await person.open();
  await open(page, '会');
  await tab(page, '问答');
  // A stream of two events, each ended by an empty line: a piece of the answer, then the state
  // “aborted”. The page has text to show but no complete answer.
  const halfway = 'event: text_delta\ndata: {"delta":"小林负责"}\n\nevent: status\ndata: {"status":"aborted"}\n\n';
  // Answers in place of the service, for one request only. The service never learns of this first
  // question, which matters for the number of runs at the end.
  await page.route('**/agent/chat/stream', (route) => route.fulfill({ contentType: 'text/event-stream', body: halfway }), { times: 1 });
  await page.getByPlaceholder('问这段录音…').fill('谁来做？');
  await page.getByRole('button', { name: '发送' }).tap();
  await expect(page.getByText('小林负责')).toBeVisible();
  site.service.faults.add({ path: 'agent/chat/stream', status: 503, times: 2 });
  for (const question of ['什么时候？', '在哪里？']) {
    await page.getByPlaceholder('问这段录音…').fill(question);
    await page.getByPlaceholder('问这段录音…').press('Enter');
    await expect(page.locator('.kx-zchat-row.ai').last()).toContainText('chat 503');
  }
  const asked = page.locator('.kx-zchat-row.user');
  // Repeating a question moves it to the end. After the two failures the order is 谁, 什么时候, 在哪里.
  // The first chat 503 belongs to 什么时候, which goes last; then 谁来做 follows it there. The last entry
  // of each list is therefore the repeated question.
  for (const [again, order] of [['出错：chat 503（点此重试）', ['谁来做？', '在哪里？', '什么时候？']], ['出错：回答中断（点此重试）', ['在哪里？', '什么时候？', '谁来做？']]] as const) {
    await page.getByText(again).first().press('Enter');
    await expect(page.getByText(`你问的是：“${order[2]}”`)).toBeVisible();
    await expect(asked).toHaveText([...order]);
    // The focus moves along with the repeated question.
    await expect(page.locator('.kx-zchat-row:focus')).toHaveCount(1);
    await expect(page.locator('[aria-busy="true"]')).toHaveCount(0);
  }
  // Only the two repeated questions reached the assistant. The first attempt at one was answered
  // by the route, those at the others were refused, and 在哪里 was not repeated.
  expect(workOf(site.service.store.account(person.phone)).runs).toHaveLength(2);
});

test('a growing answer stays in sight, but doesn’t move the text of a reader who has scrolled up, until they ask again', async ({
  page, person,
}) => {
  person.has({ id: 'a', title: '会', summary: Array.from({ length: 30 }, (_, place) => `第${place}句。\n\n`).join('') });
  await person.open();
  // As on iPhones, whose browser doesn't keep a reader in place by itself.
  await page.addStyleTag({ content: '* { overflow-anchor: none !important; }' });
  await open(page, '会');
  await tab(page, '问答');
  const ask = async (question: string) => {
    await page.getByPlaceholder('问这段录音…').fill(question);
    await page.getByRole('button', { name: '发送' }).tap();
    await expect(page.getByText(question, { exact: true })).toBeInViewport();
  };
  // The locator is evaluated anew at each use, so it means the newest answer, also after further
  // questions.
  const answer = page.locator('.kx-zchat-row.ai').last();
  await ask('说了什么？');
  await expect(answer).toHaveAttribute('aria-busy', 'false');
  await expect(answer.getByText('第29句。')).toBeInViewport();

  await ask('还有呢？');
  // The finger moves down by 400 pixels, which scrolls the text up, away from the growing answer.
  // It has to be a real touch, as only a reader's own scrolling should stop the page from
  // following.
  await drag(page, [195, 200], [195, 600]);
  await frames(page, 2);
  const read = page.getByText('第20句。').first();
  // Taken while the answer is still growing and compared with the box after it has ended. An equal
  // box means that the text hasn't moved by a single pixel in between.
  const place = await read.boundingBox();
  await expect(answer).toHaveAttribute('aria-busy', 'false');
  expect(await read.boundingBox()).toEqual(place);
  await ask('没有了？');
});

test('an answer with a drafted mail has a button to its confirmation until the mail is sent or refused', async ({ page, person }) => {
  person.has({ title: '别的会', summary: '好' }, { title: '客户会', summary: '好', people: ['王总'] });
  await person.open();
  await open(page, '客户会');
  await tab(page, '问答');
  await page.getByPlaceholder('问这段录音…').fill('起草邮件');
  await page.getByRole('button', { name: '发送' }).tap();
  await page.getByRole('button', { name: '查看待确认' }).tap();
  await expect(page.getByRole('button', { name: '确认发送：王总 · 客户会' })).toBeVisible();
  await page.getByRole('button', { name: '暂不发送' }).tap();
  await expect(toast(page)).toHaveText('已撤回');
  await page.goBack();
  await expect(page.getByText('草稿已经备好')).toBeVisible();
  await expect(page.getByRole('button', { name: '查看待确认' })).toBeHidden();
});

test('minutes that the service is still writing appear by themselves', async ({ page, person, site }) => {
  const final = { ...meeting(20), id: 'a', created_at: new Date().toISOString() };
  // A start that lies an hour ahead, 3,600,000 milliseconds, keeps the recording unfinished for as
  // long as the test wants. Setting it to the present below lets the work go on.
  const stored: { final: Recording; since?: number } = { final, since: Date.now() + 3_600_000 };
  site.service.store.account(person.phone).records.push(stored);
  await person.open();
  await open(page, final.title!);
  await expect(page.locator('.kx-zdt-scr')).toContainText('纪要正在生成');
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '编辑转写' }).tap();
  await expect(toast(page)).toHaveText('转写完成后才能修改');
  stored.since = Date.now();
  await expect(page.locator('.kx-zdt-scr')).toContainText('首页已经完成', { timeout: 15_000 });
  await expect(page.locator('.kx-mindmap-svg')).toContainText('周三之前完成离线上传', { timeout: 15_000 });
});

test('first and refined minutes appear by themselves, even if the list has named the recording finished before', async ({ page, person, site }) => {
  // One step now takes 1e9 milliseconds, more than eleven days. The recording therefore doesn't
  // advance by itself during the test, only when the test moves its start.
  site.service.stepMs = 1e9;
  const final: Recording = { id: 'a', title: '周会', created_at: new Date().toISOString(), transcript: '下周发布。', summary: '初版纪要' };
  const stored: { final: Recording; since?: number } = { final, since: Date.now() - 1.5 * site.service.stepMs };
  site.service.store.account(person.phone).records.push(stored);
  await person.open();
  await open(page, '周会');
  await expect(page.locator('.kx-zdt-scr')).toContainText('纪要正在生成');
  // Moves the start back by one more step, from 1.5 to 2.5 steps ago. This takes the recording
  // from being written to the first minutes.
  stored.since! -= site.service.stepMs;
  await expect(page.locator('.kx-zdt-scr')).toContainText('初版纪要');
  await page.evaluate(() => window.__kx_app.loadList());
  // Without a start the recording counts as finished, with the refined text. The list was loaded
  // just before, so the open screen has to go on asking by itself and can't rely on what the list
  // says.
  Object.assign(stored, { final: { ...final, summary: '精修纪要' }, since: undefined });
  await expect(page.locator('.kx-zdt-scr')).toContainText('精修纪要');
});

test('title and tags of a recording can be edited while its minutes are written anew', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '会', summary: '好', tags: ['旧'], topics: ['旧话题'] });
  await person.open();
  await open(page, '会');
  await page.evaluate(() => window.__kx_app.editRecord(window.__kx_app.activeRecord!));
  await page.getByLabel('标题').fill(' 周会 ');
  // Contains a space, a comma of each kind and two commas at the end. The result must be three
  // tags: both commas separate, spaces are removed and empty entries are dropped.
  await page.getByLabel('标签（逗号分隔）').fill('产品, 评审，周会,,');
  // New minutes arrive while the form is open. Saving must send only what the form contains;
  // sending the whole recording as it was at opening would bring back the old summary and topics.
  Object.assign(site.service.store.account(person.phone).records[0]!.final, { summary: '新的纪要', topics: ['新话题'] });
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('周会');
  expect(site.service.shownRecords(person.phone)[0]).toMatchObject({
    title: '周会', summary: '新的纪要', tags: ['产品', '评审', '周会'], people: [], topics: ['新话题'],
  });
});

test('opening a recording shows a progress bar until it has loaded, or the list if it no longer exists', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '甲会', summary: '甲的纪要。' }, { id: 'b', title: '乙会', summary: '乙的纪要。' });
  await person.open();
  await open(page, '甲会');
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();

  const lines = [gate(), gate()];
  // Combines a delay with a refusal: the reply waits at the gate and then says that the recording
  // doesn't exist. Because of times: 1 it doesn't affect the second attempt, which gets a gate of
  // its own.
  site.service.faults.add({ path: 'records/b', until: lines[0]!.opened, ...refusal(404, 'NOT_FOUND', '没有找到'), times: 1 });
  await page.locator('.phone-rec-list').getByText('乙会').tap();
  const coming = page.getByRole('progressbar', { name: '正在打开录音' });
  await expect(coming).toBeVisible();
  // The title is there while the recording is still being read, so it must come from the list. It
  // is no sign that the recording has loaded.
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('乙会');
  lines[0]!.open();
  await expect(page.locator('.phone-rec-list')).toBeVisible();

  site.service.faults.add({ path: 'records/b', until: lines[1]!.opened, times: 1 });
  await page.locator('.phone-rec-list').getByText('乙会').tap();
  await expect(coming).toBeVisible();
  lines[1]!.open();
  await expect(page.locator('.kx-zdt-scr')).toContainText('乙的纪要。');
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await expect(page.locator('.phone-rec-list')).toBeVisible();
});
