/*
 * Playwright tests of the places that show saved translations: the list at `talk-records`, the
 * recent rows at `talk` and the history beside a translated text. Each test puts rows on the
 * `translate-sessions` shelf of the person's account before `person.open()`, so that the app finds
 * them on its first read. Replies are then held, delayed, refused or cut off, through
 * `site.service.faults`, `page.route` or an offline context, and the test checks what the page
 * shows meanwhile and afterwards. Tests that depend on time install the page's clock before the
 * app is opened.
 */
import { expect, test } from './site';
import { gate, settle } from './timing';

test('the list of talks can delete any talk, and withstands invalid data, slow replies and an outage', async ({
  page, person, site,
}) => {
  const talk = { kind: 'conversation', created_at: Date.now(), segments: [{ src: '你好', dst: 'Hello' }] };
  // The three rows differ in what can go wrong: a names a recording that isn't set up here, b is
  // plain, and c has a number where other tests have a string such as `zh:ja`. c isn't deleted, so
  // it has to be the one row left at the end.
  const sessions = [
    { ...talk, id: 'a', title: '已删录音的对话', archived: true, record_id: 'gone' },
    { ...talk, id: 'b', title: '旧对话' },
    // Invalid data must not hide the other talks.
    { ...talk, id: 'c', title: '留下的对话', lang_pair: 7 },
  ];
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': sessions });
  await person.open();
  const open = () => page.evaluate(() => window.__kxNavigateTo('talk-records'));
  // Opens the talk by its title and deletes it from there, so it needs the list to be on screen.
  // `exact` keeps out buttons whose name merely contains 删除.
  const remove = async (title: string) => {
    await page.getByText(title).tap();
    await page.getByRole('button', { name: '删除', exact: true }).tap();
  };
  await open();
  // The service has deleted it already: the answer to the first attempt was lost.
  await page.route('**/translate-sessions/a', async (route) => {
    // `fetch` carries the deletion out on the service, and the page is told 404 all the same. The
    // page has to take that as done: if it put the row back, it would show a talk that no longer
    // exists.
    await route.fetch();
    await route.fulfill({ status: 404, json: { ok: false } });
  });
  await remove('已删录音的对话');
  await expect(page.getByText('已删录音的对话')).toHaveCount(0);

  // The reply to the deletion comes during the next visit, while that reads the list.
  const deleting = site.service.faults.add({ path: 'translate-sessions/b', delayMs: 600, times: 1 }).hit;
  await remove('旧对话');
  // Leaving before the request has reached the service would test a deletion that was perhaps not
  // sent at all.
  await deleting;
  await page.goBack();
  // This read takes 1200 ms and the deletion, which began earlier, 600 ms, so the deletion is
  // answered while the read is still open. Whatever the read brings, 旧对话 must not come back with
  // it.
  site.service.faults.add({ path: 'translate-sessions', delayMs: 1200, times: 1 });
  await open();
  await expect(page.getByText('旧对话')).toHaveCount(0);
  await expect(page.locator('#od-rc-count')).toHaveText('共 1 条');

  await page.context().setOffline(true);
  await page.getByRole('button', { name: '对话', exact: true }).tap();
  await expect(page.getByText('翻译记录没有加载出来')).toBeVisible();
  // No tap follows: the return of the connection has to load the list by itself.
  await page.context().setOffline(false);
  await expect(page.getByText('留下的对话')).toBeVisible();
});

// In the first run the other talk isn't archived; in the second it has a `record_id` of its own,
// so that opening it depends on an answer about its recording, too.
for (const [which, fields] of [['a talk', { archived: false }], ['a talk whose recording was deleted, too', { archived: true, record_id: 'gone, too' }]] as const) {
  test(`a talk whose recording was deleted doesn’t open in place of ${which} that was tapped meanwhile`, async ({ page, person, site }) => {
    const talk = { kind: 'conversation', created_at: Date.now(), segments: [] };
    Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': [
      { ...talk, id: 'a', title: '已存档', archived: true, record_id: 'gone' },
      { ...talk, id: 'b', title: '另一段', ...fields },
    ] });
    await person.open();
    await page.evaluate(() => window.__kxNavigateTo('talk-records'));
    // `reading` holds the answers about the first talk's recording, `checking` the later ones
    // about the second's. With two gates, the test decides which talk's answer comes first.
    const [reading, checking] = [gate(), gate()];
    let [reads, otherReads] = [0, 0];
    await page.route('**/records/gone', async (route) => {
      // Counted before the wait, so that the poll below sees a request that is still held.
      reads++;
      await reading.opened;
      await route.fallback();
    });
    await page.route('**/records/gone*too', async (route) => {
      // The comparison uses the count before the increment: the first request (0) passes at once,
      // the second (1) and later ones wait. The `*` in the pattern stands for the comma and the
      // space of `gone, too`, however the URL encodes them.
      if (otherReads++ > 0) await checking.opened;
      await route.fallback();
    });
    await page.getByText('已存档').tap();
    await expect.poll(() => reads).toBe(1);
    await page.goBack();
    await page.getByRole('button', { name: '另一段' }).press('Enter');
    // The user is back in the list while the page checks whether the second one was deleted, too.
    if (fields.archived) await expect.poll(() => otherReads).toBe(2);
    reading.open();
    // The late answer about the first talk has to be dealt with completely before `checking`
    // opens. Otherwise the second talk could win merely by being faster.
    await expect.poll(() => reads).toBe(2);
    await settle(page);
    checking.open();
    await expect(page.getByRole('dialog', { name: '另一段' })).toBeVisible();
    // The right dialog could be visible with the first talk's dialog open as well, so the count is
    // checked, too.
    await expect(page.getByRole('dialog')).toHaveCount(1);
  });
}

test('a deleted talk leaves its list at once, and is back on the next screen too if the service refuses', async ({ page, person, site }) => {
  // The clock has to be in place before the app loads, or `pauseAt` below couldn't stop the app's
  // timers.
  await page.clock.install();
  const talk = { kind: 'conversation', created_at: Date.now(), segments: [{ src: '你好', dst: 'Hello' }] };
  const sessions = [{ ...talk, id: 'a', title: '第一段' }, { ...talk, id: 'b', title: '第二段' }];
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': sessions });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-records'));
  const line = gate();
  // The refusal waits for the gate, so everything up to `line.open()` happens while the page
  // doesn't know yet that the deletion will fail.
  site.service.faults.add({ path: 'translate-sessions/a', until: line.opened, status: 500, times: 1 });
  await page.getByRole('button', { name: '第一段' }).press('Enter');
  await page.getByRole('button', { name: '删除', exact: true }).press('Enter');
  // Count, rows and focus change without an answer from the service. The focus moves to the
  // remaining row, so that someone using a keyboard doesn't lose their place with the deleted one.
  await expect(page.locator('#od-rc-count')).toHaveText('共 1 条');
  await expect(page.locator('#od-rc-list .t')).toHaveText(['第二段']);
  await expect(page.getByRole('listitem').filter({ hasText: '第二段' })).toBeFocused();

  // The refusal will arrive on another screen than the one where the deletion began, and that
  // screen's rows have to be corrected as well.
  await page.evaluate(() => window.__kxNavigateTo('talk'));
  const rows = page.locator('#od-home-recent .t');
  await expect(rows).toHaveText(['第二段']);
  await settle(page);
  // Measured while 第二段 is the single row. Once 第一段 is back, the same point lies on that one.
  const { x, y } = (await rows.boundingBox())!;
  // With the page's time stopped, the tap comes right after the change of rows, however slow the
  // machine is. The clock can only be paused at a time still ahead of it, hence the 10 seconds.
  await page.clock.pauseAt(Date.now() + 10_000);
  line.open();
  await expect(rows).toHaveText(['第一段', '第二段']);
  // Aimed at the second talk, before the first one came back in its place.
  await page.touchscreen.tap(x, y);
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // The protection against such a tap has to end: once time runs again, a tap on the same row
  // opens its talk.
  await page.clock.resume();
  await rows.last().tap();
  await expect(page.getByRole('dialog', { name: '第二段' })).toBeVisible();
});

test('saved texts open whole and in their own languages, and leave a text alone that waits for its translation', async ({
  page, person, site,
}) => {
  const text = { kind: 'text', created_at: Date.now() };
  // Two segments in one text: the result has to show both translations, one per line.
  const menu = [{ src: '米饭', dst: 'ご飯' }, { src: '豆浆', dst: '豆乳' }];
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': [
    { ...text, id: 'a', title: '📷 ご飯', lang_pair: 'zh:ja', segments: menu },
    { ...text, id: 'b', title: '早上好', lang_pair: 'zh:fr', segments: [{ src: '早上好', dst: 'Bonjour' }] },
    { ...text, id: 'c', title: '晚安', lang_pair: 'zh:fr', segments: [{ src: '晚安', dst: 'Bonne nuit' }] },
  ] });
  await person.open();
  // Earlier versions stored texts without their languages. The service knows those of the second one.
  await page.evaluate(() => localStorage.setItem('od_text_history', JSON.stringify([
    { src: '晚安', dst: 'Gute Nacht', when: Date.now() },
    { src: '早上好', dst: 'Bonjour', when: Date.now() },
  ])));
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  const send = page.getByRole('button', { name: '翻译输入文字' });
  // The one failure leaves 还没翻译 waiting. Later requests get through, which the last step of the
  // test needs.
  site.service.faults.add({ path: 'translate/text', status: 503, times: 1 });
  await page.locator('#od-home-text').fill('还没翻译');
  await send.tap();
  await expect(page.getByText('这次翻译没有完成')).toBeVisible();
  await page.goBack();

  const result = page.locator('#od-tt-dst');
  await page.getByText('📷 ご飯').tap();
  // `useInnerText` compares the text as it is rendered. `textContent` would run two lines together
  // if they were separate elements.
  await expect(result).toHaveText('ご飯\n豆乳', { useInnerText: true });
  await expect(result).toHaveAttribute('lang', 'ja');
  // Five stored entries make three rows. 晚安 has the translation Gute Nacht here and Bonne nuit on
  // the service, so it must not take over `zh:fr` and shows the day alone. 早上好 agrees in both
  // texts and gets 中→法. The third row is known to the service alone.
  await expect(page.locator('#od-tt-hist .d')).toHaveText([/^今天/, /^中→法 · 今天/, /^中→日 · 今天/]);
  await page.locator('#od-tt-hist').getByText('早上好').tap();
  await expect(result).toHaveText('Bonjour');
  await expect(result).toHaveAttribute('lang', 'fr');
  // The new target takes the French result off the screen, and it is also the language under which
  // the next text, stored without one, is expected: `de`.
  await page.getByRole('button', { name: '语言：中文 译成 Français' }).tap();
  await page.getByRole('dialog', { name: '原文语言' }).getByText('中文').tap();
  await page.getByRole('dialog', { name: '目标语言' }).getByText('Deutsch').tap();
  await expect(result).toHaveCount(0);
  await page.locator('#od-tt-hist').getByText('晚安').tap();
  await expect(result).toHaveText('Gute Nacht');
  await expect(result).toHaveAttribute('lang', 'de');

  await page.goBack();
  // The saved texts opened in between haven't replaced the one that waits. It is translated now,
  // into the target chosen last.
  await send.tap();
  await expect(result).toHaveText('[de] 还没翻译');
});

test('the latest translations can be read on a phone in landscape', async ({ page, person, site }) => {
  const text = { kind: 'text', title: '早上好', created_at: Date.now(), segments: [{ src: '早上好', dst: 'Bonjour' }] };
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': [{ ...text, id: 'a' }] });
  // Set before the app opens, so that its first layout is already the low one.
  await page.setViewportSize({ width: 740, height: 360 });
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  const row = page.locator('.od-r');
  await row.scrollIntoViewIfNeeded();
  // Without `ratio: 1`, a single visible edge of the row would do.
  await expect(row).toBeInViewport({ ratio: 1 });
});

test('the days above saved translations change soon after midnight', async ({ page, person, site }) => {
  // `setHours` returns the timestamp, here 23:59 of the current day. The text below is a minute
  // older, so it belongs to today for one more minute.
  const evening = new Date().setHours(23, 59, 0);
  const text = { id: 'a', kind: 'text', title: '晚安', created_at: evening - 60_000, segments: [{ src: '晚安', dst: 'Good night' }] };
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': [text] });
  await page.clock.install({ time: evening });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-records'));
  const day = page.locator('#od-rc-list h3');
  await expect(day).toHaveText('今天');
  // `runFor` fires the timers on the way, and six minutes lead from 23:59 to 00:05. The heading
  // has to change without a reload or a visit to another screen.
  await page.clock.runFor(6 * 60_000);
  await expect(day).toHaveText('昨天');
});

/**
 * Talks made here share title, duration and translations, and differ just in the sources and their
 * number. `said('hello', 'Anna')` and `said('hello', 'Berta')` therefore look the same up to the
 * second segment.
 */
const said = (...sources: string[]) => ({
  kind: 'listen',
  title: '同传 · 你好',
  duration_sec: 5,
  turns: sources.length,
  segments: sources.map((src) => ({ src, dst: '你好' })),
});

// `records` is the number of records the service must show in the end, `isKept` whether the page
// still holds the unsaved talk. In the first case the saved talk differs in its second sentence,
// so the unsaved one has to be stored and then let go. In the second, `older` is missing from a
// list of 50 rows; a full list may simply have left it out, so that is no proof of a deletion and
// the talk stays.
for (const [what, sessions, sent, expected] of [
  [
    'an earlier talk with the same beginning',
    [{ ...said('hello', 'Anna'), id: 'a', created_at: 1, archived: true, record_id: 'r' }],
    {},
    { records: 1, isKept: false },
  ],
  [
    'a full list of newer talks',
    Array.from({ length: 50 }, (_, at) => ({ ...said(`${at}`), id: `${at}`, created_at: at })),
    { session: 'older' },
    { records: 0, isKept: true },
  ],
] as const) test(`an unsaved talk isn’t taken for saved or deleted because of ${what}`, async ({ page, person, site }) => {
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': sessions });
  await person.open();
  // Written after the first opening, because the owner's id comes from `kestro_user`, which the
  // page has stored by then. The reload below makes the app find the talk as if left over from an
  // earlier visit.
  await page.evaluate((talk) => {
    const { id: owner } = JSON.parse(localStorage.kestro_user);
    localStorage.od_talk_unsaved = JSON.stringify([{ id: `${Date.now() - 1000}-0.5`, owner, sent: true, ...talk }]);
  }, { ...sent, draft: said('hello', 'Berta') });
  // Listening begins before the reload, or a quick answer could be missed.
  const asked = page.waitForResponse('**/translate-sessions?**');
  await page.reload();
  await asked;
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(expected.records);
  // In the second case, 0 records and a kept talk are true from the start. Without this wait, the
  // checks could pass before the page has done anything.
  await settle(page);
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved') !== null)).toBe(expected.isKept);
});
