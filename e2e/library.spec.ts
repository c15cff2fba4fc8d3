/*
 * Checks the list of recordings as it is used by touch, mouse and keyboard: swiping, scrolling,
 * refreshing, opening, deleting and searching, with and without a working service. The helpers
 * find rows by exact title and repeat gestures to which the page may not react the first time.
 * Many tests change the service's data or faults, let the list refresh and compare what it shows
 * before and after. Where a state would pass too quickly to be seen, a gate holds a reply or a
 * script until the test opens it.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { refusal } from './refusal';
import { expect, test } from './site';
import { frames, gate } from './timing';
import { drag } from './touch';

const HOUR = 3_600_000;
/**
 * Each recording is an hour older than the one before, so the list shows them in numerical order
 * with number 1 on top. Tests that need all of them on one day keep just the titles.
 */
const meetings = (count: number, title = '会议') =>
  Array.from({ length: count }, (_, index) => ({
    title: `${title} ${index + 1}`,
    created_at: new Date(Date.now() - index * HOUR).toISOString(),
  }));

const rows = (page: Page) => page.locator('.kx-rl-row');
/**
 * `exact` matters: '会议 2' would otherwise also find '会议 20' to '会议 29'.
 */
const row = (page: Page, title: string) => rows(page).filter({ has: page.getByText(title, { exact: true }) });
const scrollTop = (page: Page) => page.locator('.phone-rec-list').evaluate((list) => list.scrollTop);
const minutes = (page: Page) => page.locator('.phone-view.active[data-proto-state="summary"]');

/**
 * Returns a point in the window, not in the list, so scrolling makes it out of date. The row has
 * to be displayed, or there is no box to measure.
 */
async function centre(page: Page, title: string): Promise<[number, number]> {
  const box = (await row(page, title).boundingBox())!;
  return [box.x + box.width / 2, box.y + box.height / 2];
}

/** Swipes a row, which shows its delete button. Swipes count only after the code for gestures has been loaded. */
async function uncover(page: Page, title: string): Promise<void> {
  const [x, y] = await centre(page, title);
  await expect(async () => {
    // A drift of 10 px downwards on the way must not turn the swipe into a scroll.
    await drag(page, [x, y], [x - 120, y + 10]);
    await expect(row(page, title)).toHaveClass(/open/, { timeout: 300 });
  }).toPass();
}

test('a swipe uncovers a row’s button, a scroll moves the list, a pull refreshes it, a tap opens a row', async ({ page, person, site }) => {
  person.has(...meetings(30));
  await person.open();
  // A place on the screen that later gestures use again, whichever row has moved there by then.
  const [x, y] = await centre(page, '会议 2');

  // A swipe uncovers the delete button; the next tap only covers it again.
  await uncover(page, '会议 2');
  await expect(async () => {
    // On a busy machine, a tap may last so long that the browser takes it for a long press.
    if (await page.locator('.kx-rl-row.open').count()) await row(page, '会议 4').tap();
    await expect(page.locator('.kx-rl-row.open')).toHaveCount(0, { timeout: 1000 });
  }).toPass();
  // The tap hit another row, 会议 4, and still must not have opened it.
  await expect(page.locator('[data-proto-state="rec"]')).toHaveClass(/active/);
  // A third of the distance that `uncover` uses: too short to uncover the button.
  await drag(page, [x, y], [x - 40, y]);
  await expect(page.locator('.kx-rl-row.open')).toHaveCount(0);
  // Another screen covers it, too.
  await uncover(page, '会议 2');
  for (const tab of ['me', 'rec']) await page.locator(`.phone-bottombar [data-proto-go=${tab}]`).tap();
  await expect(page.locator('.kx-rl-row.open')).toHaveCount(0);

  // A scroll moves the list, which keeps its size, and opens nothing.
  const list = page.locator('.phone-rec-list');
  const frame = await list.boundingBox();
  // Up by 260 px with 15 px sideways, which has to count as a scroll and not as a swipe.
  await drag(page, [x, y + 200], [x + 15, y - 60]);
  await expect.poll(() => scrollTop(page)).toBeGreaterThan(150);
  expect(await list.boundingBox()).toEqual(frame);
  // Down by 100 px, less than the list has been scrolled. It doesn't reach the top, so this is a
  // scroll back and not a pull.
  await drag(page, [x, y], [x, y + 100]);
  const reads = () => site.service.log.filter(({ path }) => path === 'records').length;
  // Counted just before the pull, so that a difference of exactly one means a single refresh.
  const before = reads();
  await list.evaluate((element) => element.scrollTo(0, 0));

  // A pull at the top refreshes, once.
  person.has({ title: '刚刚的会议' });
  // When the new row moves the others, the list ignores taps for a moment: no row is under the finger.
  const rowUnderFinger = page.evaluate(([x, y]) => new Promise((resolve) => {
    // The observer is called soon after the new row has been inserted. `elementFromPoint` finds
    // what a tap at this place would hit at that moment; if it lies in no row, `closest` gives
    // null and the promise resolves to `undefined`, as expected below.
    new MutationObserver(() => {
      if (!document.querySelector('.phone-rec-list')!.textContent!.includes('刚刚的会议')) return;
      resolve(document.elementFromPoint(x, y)!.closest('.kx-rl-row')?.textContent);
    }).observe(document.querySelector('.phone-rec-list')!, { childList: true, subtree: true });
  }), [x, y] as const);
  // The observer has to be waiting already, because the new row may arrive before the drag has
  // returned.
  await drag(page, [x, y], [x + 5, y + 140]);
  await expect(row(page, '刚刚的会议')).toBeVisible();
  expect(await rowUnderFinger).toBeUndefined();
  expect(reads()).toBe(before + 1);
  await expect(page.locator('.kx-rl-ptr')).toBeHidden();
  await expect(page.locator('[data-proto-state="rec"]')).toHaveClass(/active/);

  // Playwright waits until the row itself would receive the tap, and so waits out the moment in
  // which the list ignores taps.
  await row(page, '会议 2').tap();
  await expect(minutes(page)).toBeVisible();
});

test('a row whose recording has changed covers its button, and the next tap opens a recording', async ({ page, person, site }) => {
  person.has(...meetings(3));
  await person.open();
  await uncover(page, '会议 2');
  // Index 1 is 会议 2, in the order given above. The change is made directly in the store, so the
  // page learns of it through the refresh that follows.
  site.service.store.account(person.phone).records[1]!.final.metadata = { pipeline_failed: true };
  await page.evaluate(() => window.__kxReclib.refresh());
  await expect(row(page, '会议 2').getByRole('button', { name: '重试' })).toBeVisible();
  await expect(page.locator('.kx-rl-row.open')).toHaveCount(0);
  // If the list still took a row for open, this tap would only cover it and open nothing.
  await row(page, '会议 3').tap();
  await expect(minutes(page)).toBeVisible();
});

test('after opening a recording and going back, its row is where it was, also below new recordings', async ({ page, person }) => {
  // All on the same day, because each day has a first row.
  person.has(...meetings(30).map(({ title }) => ({ title })));
  await person.open();
  // Rows are separated by lines; above the first row there is none.
  const faces = page.locator('.kx-rl-face');
  // The line between rows is drawn as a background image of the lower row.
  await expect(faces.nth(0)).toHaveCSS('background-image', 'none');
  await expect(faces.nth(1)).not.toHaveCSS('background-image', 'none');
  await row(page, '会议 25').scrollIntoViewIfNeeded();
  const before = await scrollTop(page);
  // By mouse: on computers with a touch screen, clicks must count too.
  await row(page, '会议 25').click();
  await expect(minutes(page)).toBeVisible();
  await page.getByRole('button', { name: '返回' }).first().tap();
  await expect(row(page, '会议 25')).toBeInViewport();
  await expect.poll(() => scrollTop(page)).toBe(before);

  // As on iPhones, whose browser doesn't keep rows in place by itself.
  await page.addStyleTag({ content: '.phone-rec-list { overflow-anchor: none }' });
  // Measures from the top of the window. `scrollTop` is no use here, since it has to grow when a
  // row is added above.
  const top = () => row(page, '会议 10').evaluate((element) => element.getBoundingClientRect().top);
  await row(page, '会议 10').evaluate((element) => element.scrollIntoView({ block: 'center' }));
  const place = await top();
  await row(page, '会议 10').tap();
  await expect(minutes(page)).toBeVisible();
  // Added while the recording is open, so the list has to make up for the new row by the time the
  // user returns.
  person.has({ title: '新会议' });
  await page.evaluate(() => window.__kxReclib.refresh());
  await page.getByRole('button', { name: '返回' }).first().tap();
  // Until the new row is there, an unchanged position would mean nothing.
  await expect(row(page, '新会议')).toHaveCount(1);
  await expect.poll(top).toBe(place);
});

test('rows on the screen stay in place when a recording is added above them', async ({ page, person }) => {
  person.has(...meetings(40).map(({ title }) => ({ title })));
  await person.open();
  // With each new recording, these move by two places. The fourth comes into the next block, and so becomes a new element.
  for (let first = 10; first < 15; first++) {
    // In the five rounds, the row starts with 9, 11, 13, 15 and 17 others above it: one more
    // because of its number, and one more because of the recording that the previous round added.
    const top = () => row(page, `会议 ${first}`).evaluate((element) => element.getBoundingClientRect().top);
    await row(page, `会议 ${first}`).evaluate((element) => element.scrollIntoView());
    // Lets the scroll take effect, so that `before` isn't measured halfway.
    await frames(page, 2);
    const before = await top();
    // A few milliseconds ahead of now, so that it sorts above all the others.
    person.has({ title: `新会议 ${first}`, created_at: new Date(Date.now() + first).toISOString() });
    await page.evaluate(() => window.__kxReclib.refresh());
    await expect(row(page, `新会议 ${first}`)).toHaveCount(1);
    await frames(page, 2);
    // Compared once, without polling: two frames after the new row was found, the old one must
    // already be in place.
    expect(await top()).toBe(before);
  }
});

test.describe('after a flight', () => {
  // A test can't change a zone that the configuration has set. Without it, the browser has that of the tests.
  test.use({ timezoneId: '' });

  test('the open list shows the times of the new place', async ({ page, person, site }) => {
    // 09:05 at +08:00 is 01:05 UTC, and so 10:05 in Tokyo at +09:00. The date stays the same.
    person.has({ title: '会议', created_at: '2020-03-07T09:05:00+08:00' });
    await person.open();
    await expect(row(page, '会议')).toContainText('3月7日 09:05');
    // With all requests dropped, the new time has to come from what the page already holds.
    site.service.faults.add({ path: '*', drop: 'request' });
    const devtools = await page.context().newCDPSession(page);
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Tokyo' });
    // Imitates the user's return to the app, which is when the page has to notice the new zone.
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await expect(row(page, '会议')).toContainText('3月7日 10:05');
    await devtools.detach();
  });
});

test('rows are drawn before they are scrolled into sight', async ({ page, person }) => {
  person.has(...meetings(80));
  await person.open();
  // The browser decides by frame which rows it draws.
  const blank = () => page.evaluate(() => {
    const { bottom } = document.querySelector('.phone-rec-list')!.getBoundingClientRect();
    // Takes the rows that begin within 300 px above or below the lower edge of the list, where
    // scrolling brings up new ones.
    const near = [...document.querySelectorAll('.kx-rl-row')].filter((row) => Math.abs(row.getBoundingClientRect().top - bottom) < 300);
    // With this option, `checkVisibility` returns false for a row that the browser skips because
    // of `content-visibility: auto`.
    return near.filter((row) => !row.checkVisibility({ contentVisibilityAuto: true })).length;
  });
  // Ten places, 250 px apart. As 300 px are examined on either side of the edge, no row in between
  // is left out.
  for (let top = 0; top < 2500; top += 250) {
    await page.locator('.phone-rec-list').evaluate((list, to) => list.scrollTo(0, to), top);
    await expect.poll(blank, `at ${top}`).toBe(0);
  }
});

/**
 * Returns as soon as the row has gone, which may be before the service has deleted anything.
 * Callers that need the service's state have to wait for it themselves.
 */
async function deleteBySwipe(page: Page, title: string): Promise<void> {
  await uncover(page, title);
  // On a busy machine, a tap may last so long that the browser takes it for a long press.
  await expect(async () => {
    await row(page, title).getByRole('button', { name: '删除' }).tap();
    await expect(page.locator('.kx-cfm-ok')).toBeVisible({ timeout: 1000 });
  }).toPass();
  await page.locator('.kx-cfm-ok').tap();
  await expect(row(page, title)).toHaveCount(0);
}

test('deleted recordings leave the list at once, and a deletion that failed is repeated', async ({
  page, person, site,
}) => {
  person.has(...meetings(4));
  const failure = gate();
  // The first deletion fails, but only once the gate is open. Until then, the row can be seen to
  // leave while the service hasn't answered.
  site.service.faults.add({ path: 'records/*', method: 'DELETE', status: 500, times: 1, until: failure.opened });
  await person.open();
  await deleteBySwipe(page, '会议 2');
  // The page shows three rows by now, while the service still has all four.
  expect(site.service.shownRecords(person.phone)).toHaveLength(4);
  failure.open();
  await deleteBySwipe(page, '会议 3');
  // 4 − 2 = 2: the service gets there only if the refused deletion of 会议 2 is sent again, besides
  // that of 会议 3.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
  await expect(rows(page)).toHaveCount(2);
});

test('a recording that the service fails to delete is listed again, even after more rows were loaded', async ({ page, person, site }) => {
  person.has(...meetings(130));
  site.service.faults.add({ path: 'records/*', method: 'DELETE', status: 500 });
  // The page's timers decide when the recording comes back, and this clock can run them ahead.
  await page.clock.install();
  await person.open();
  await deleteBySwipe(page, '会议 1');
  const list = page.locator('.phone-rec-list');
  // Reaching the end loads more rows, which moves the end. The scroll is repeated until the oldest
  // recording, 130, is there.
  await expect(async () => {
    await list.evaluate((list) => list.scrollTo(0, list.scrollHeight));
    await expect(row(page, '会议 130')).toHaveCount(1, { timeout: 300 });
  }).toPass();
  await list.evaluate((list) => list.scrollTo(0, 0));
  await expect(async () => {
    // Gives the page five more seconds of its own time per attempt, until it has given up the
    // deletion and lists the row again.
    await page.clock.runFor(5000);
    await expect(row(page, '会议 1')).toBeVisible({ timeout: 200 });
  }).toPass();
});

test('the search finds recordings beyond the loaded ones; without a network, it searches only these', async ({ page, person, context }) => {
  // The date puts this recording behind the 130 others, beyond the rows that are loaded at first.
  // Its '&' would reveal a mistake in escaping, both in the request and in the highlighted text.
  person.has(...meetings(130, '例会'), { title: 'R&D 预算', summary: '讨论预算', created_at: '2020-01-01T00:00:00Z' });
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  const input = page.getByLabel('搜索录音');
  // Typed in small letters, while the highlight has to keep the title's own 'R&D'.
  await input.pressSequentially('r&d');
  await expect(rows(page).filter({ visible: true })).toHaveText([/R&D 预算/]);
  await expect(page.locator('mark')).toHaveText(['R&D']);

  await context.setOffline(true);
  await input.fill('例会 7');
  await expect(page.getByText('离线 · 仅显示本机已有内容')).toBeVisible();
  await context.setOffline(false);
  // Nothing is typed again: the return of the network has to be enough for the results to be
  // completed.
  await expect(page.getByText('· 没有更多了 ·').filter({ visible: true })).toBeVisible();

  await page.getByRole('button', { name: '取消' }).tap();
  await expect(row(page, '例会 1')).toBeVisible();
});

test('a list that can’t be loaded shows an error with a retry, which also brings its totals', async ({ page, person, site }) => {
  person.has(...meetings(21));
  // The star also covers requests with something after `records`. The fault lasts until it is
  // cleared, so attempts that the page repeats by itself fail too.
  site.service.faults.add({ path: 'records*', status: 503 });
  await person.open();
  await expect(page.getByText('录音库暂时无法加载')).toBeVisible({ timeout: 15_000 });
  site.service.faults.clear();
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(rows(page)).toHaveCount(21);
  await expect(page.locator('.kx-rl-hd')).toContainText('共 21 段');
});

test('until the service has counted the recordings, the list counts its own, without archived translations', async ({ page, person, site }) => {
  // The third one, with the source 'listen', is an archived translation and is left out of both
  // numbers: 2 is expected, not 3. The two others are at most an hour old and so fall within the 7
  // days.
  person.has(...meetings(2), { metadata: { source: 'listen' } });
  site.service.faults.add({ path: 'stats', status: 503 });
  await person.open();
  await expect(page.locator('.kx-rl-hd')).toContainText('共 2 段 · 近 7 天 2 段');
});

test('recordings that aren’t uploaded are listed, and can be exported or deleted', async ({ page, person }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.evaluate(async () => {
    const sound = (title: string) => ({
      blob: new Blob([title]),
      title,
      duration_sec: 5,
      audioExt: 'webm',
      client_ref: title,
      dft: '',
      language: 'zh',
    });
    await window.__kxEnqueueOffline('web', sound('等待的录音'), 'Failed to fetch');
    // The last argument separates the two: without it, the row says '等待上传'; with 'terminal', it
    // shows the reason. That is '超出上限', taken from the JSON within the error text.
    await window.__kxEnqueueOffline('web', sound('太长的录音'), 'HTTP 413 — {"error":{"message":"超出上限"}}', 'terminal');
  });
  const task = (title: string) => page.locator('.kx-rl-task').filter({ hasText: title });
  // Nothing stands between '00:05' and '超出上限', because the texts of neighbouring elements are
  // joined. The 00:05 comes from `duration_sec: 5`.
  await expect(task('太长的录音')).toContainText(/今天 \d\d:\d\d · 00:05超出上限 · 原音仍在本机/);
  await expect(page.getByText('还没有录音')).toHaveCount(0);

  await task('太长的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await expect(page.getByRole('dialog')).toContainText(/今天 \d\d:\d\d · 00:05/);
  // Declining must leave the row as it was, so that the same question can be asked again below.
  await page.getByRole('button', { name: '保留录音' }).tap();
  await expect(page.locator('.kx-cfm-ok')).toHaveCount(0);
  await expect(task('太长的录音')).toBeVisible();
  await task('太长的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '确认删除' }).tap();
  await expect(task('太长的录音')).toHaveCount(0);
  await expect(task('等待的录音')).toContainText('等待上传');

  await page.evaluate(async () => {
    // Plays the native shell: it holds one recording, `n`, whose content is the word 'said', and
    // it rejects every request to delete it.
    Object.assign(window, { KestroNative: {
      discardRecording: () => Promise.reject(new Error('busy')),
      listRecoverable: async () => ({ items: [{ id: 'n', state: 'ready', ext: 'm4a', uri: URL.createObjectURL(new Blob(['said'])) }] }),
    } });
    // The queue gets an id and a title but no sound, so the export has to find the sound in the
    // shell by that id.
    await window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '超出单条时长上限', 'terminal');
  });
  // The wait has to begin before the tap, or a quick download would be missed.
  const saved = page.waitForEvent('download');
  await task('外壳的录音').getByRole('button', { name: '导出原音' }).tap();
  expect(await readFile(await (await saved).path(), 'utf8')).toBe('said');
  await task('外壳的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '确认删除' }).tap();
  await expect(page.getByText('删除失败')).toBeVisible();
  // The shell's refusal must not cost the user the recording, so its row has to stay.
  await expect(task('外壳的录音')).toBeVisible();
});

test('a waiting recording that was deleted in another tab leaves the list when the user returns', async ({ page, person, context }) => {
  await person.open();
  await page.waitForFunction(() => '__kxEnqueueOffline' in window);
  await page.evaluate(() => window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '', 'terminal'));
  // A tab of the same context shares the storage of the first one, and so lists what was queued
  // there.
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  const task = other.locator('.kx-rl-task');
  await expect(task).toBeVisible();
  await page.evaluate(async () => window.__kxDeleteOffline((await window.__kxOfflineSummary()).items[0]!.id));
  await other.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(task).toHaveCount(0);
  await other.close();
});

/** Holds back the list's code for deletions and for the search. */
async function slowCode(page: Page): Promise<{ open(): void }> {
  // Callers use this before they open the page, so that no request for the code gets past the
  // route. They also have to open the gate, or the script never arrives.
  const code = gate();
  await page.route('**/assets/library-*.js', async (route) => {
    await code.opened;
    await route.continue();
  });
  return code;
}

test('a tap on the search shows that it is being opened, until its code has arrived', async ({ page, person }) => {
  const code = await slowCode(page);
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  // The tap isn't lost while the script is held back: the focus below shows that the search opens
  // without a second one.
  await expect(page.locator('#kxLoader')).toContainText('正在打开');
  code.open();
  await expect(page.getByRole('searchbox')).toBeFocused();
});

test('repeated taps on delete open one question, even if its code is slow to load', async ({ page, person }) => {
  const code = await slowCode(page);
  await person.open();
  await page.waitForFunction(() => '__kxEnqueueOffline' in window);
  await page.evaluate(() => window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '', 'terminal'));
  // All three taps come while the script is held back, so each of them might open a question of
  // its own later.
  for (let tap = 0; tap < 3; tap++) await page.getByRole('button', { name: '删除本机录音' }).tap();
  code.open();
  await page.getByRole('button', { name: '保留录音' }).tap();
  // One answer has to be enough; a second question would still be on the screen.
  await expect(page.locator('.kx-cfm-ok')).toHaveCount(0);
});

test('two taps on retry recover an interrupted recording once, and its row shows that it is being recovered', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => {
    // This entry and the shell below speak of the same recording, `n`, which still has to get a
    // single row.
    localStorage.setItem('kx_native_recordings', '{"n":{"clientRef":"n"}}');
    // The test may fail the merge before the shell is asked for it.
    const merge = new Promise((_, reject) => addEventListener('merge-fails', () => reject(new Error('no space'))));
    // Marks the rejection as handled. Otherwise, it would be reported as an error of the page if
    // it came before any code waits for the merge.
    merge.catch(() => undefined);
    const shell = {
      listRecoverable: async () => ({
        items: [{ id: 'n', title: '中断的录音', state: 'interrupted', startedAt: Date.now() - 3_600_000, finalizeAttempts: 3 }],
      }),
      // Both calls would get the same promise. It stays pending until the event is sent, which
      // keeps the row in its state of recovery for the checks.
      recoverRecording: () => merge,
    };
    // The first taps may come before the recovery at the start, which publishes this name.
    Object.assign(window, { KestroNative: shell, __kxShowNativeRecovery: undefined });
    // Makes the list read the shell that has just been put in place.
    window.dispatchEvent(new Event('kx-offline-queue-change'));
  });
  const task = page.locator('.kx-rl-task').filter({ hasText: '中断的录音' });
  // Both taps come before the code for this button has been loaded.
  await task.getByRole('button', { name: '重试' }).evaluate((button: HTMLElement) => [1, 2].forEach(() => button.click()));
  await expect(task).toContainText('原音已存本机');
  // Without a button, no further attempt can be started during the merge.
  await expect(task.getByRole('button')).toHaveCount(0);
  await page.evaluate(() => dispatchEvent(new Event('merge-fails')));
  await expect(task.getByRole('button', { name: '重试' })).toBeVisible();
  await expect(task).toHaveCount(1);
});

test('a tap on a failed import shows its details, and it can be removed', async ({ page, person, site }) => {
  await person.open();
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(400, 'BAD_AUDIO', '没有音轨') });
  // The wait for the chooser has to start before the tap that opens it; `Promise.all` gets its
  // entries in that order.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.getByRole('button', { name: '导入录音' }).tap()]);
  // The bytes aren't sound, but name and type say so. The refusal comes from the fault above.
  await chooser.setFiles({ name: '访谈.mp3', mimeType: 'audio/mpeg', buffer: Buffer.alloc(9000, 1) });
  await page.locator('[data-kx-overlay]').getByRole('button', { name: /导入|上传|开始/ }).last().tap();
  const task = page.locator('.kx-rl-task.fail').filter({ hasText: '访谈' });
  await task.locator('.kx-rl-task-act').first().tap();
  const sheet = page.locator('[data-kx-overlay="import-failure"]');
  await expect(sheet).toContainText('访谈.mp3');
  await sheet.getByRole('button', { name: '移除记录' }).tap();
  await expect(task).toHaveCount(0);
});

test('signing out clears the list, ends the search and its use of the back key, and drops late replies', async ({
  page, person, site,
}) => {
  person.has(...meetings(3));
  // Runs before the page's own scripts, which therefore find this class instead of the browser's.
  // It only collects signals: a watcher counts as open until its signal is aborted.
  await page.addInitScript(() => {
    const watchers: AbortSignal[] = [];
    window.CloseWatcher = class {
      onclose = null;
      constructor({ signal }: { signal: AbortSignal }) {
        watchers.push(signal);
      }
    };
    Object.assign(window, { openWatchers: () => watchers.filter(({ aborted }) => !aborted).length });
  });
  await person.open();
  await expect(rows(page)).toHaveCount(3);
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  // Shows that the search has claimed the back key, so that the 0 at the end means that it was
  // released.
  await expect.poll(() => page.evaluate('openWatchers()')).toBe(1);
  const reply = gate();
  // `hit` is awaited below, so that the sign-out comes after the request has reached the service
  // and while its reply is still held.
  const sent = site.service.faults.add({ path: 'records/r1', until: reply.opened }).hit;
  // The promise is stored in the window, not returned, because `evaluate` would otherwise wait for
  // the reply that the gate holds.
  await page.evaluate(() => Object.assign(window, { late: window.__kxReclib.refreshRecord('r1') }));
  await sent;
  await page.evaluate(() => window.KestroAuth.logout());
  await expect(rows(page)).toHaveCount(0);
  reply.open();
  // `false` tells that the late reply was not taken into the list.
  expect(await page.evaluate(() => (window as unknown as { late: Promise<boolean> }).late)).toBe(false);
  await expect(rows(page)).toHaveCount(0);
  expect(await page.evaluate('openWatchers()')).toBe(0);
});

test('after a pause, both searches find a word that the phone’s keyboard is still composing', async ({ page, person }) => {
  person.has(...meetings(3), { title: 'Budget' });
  await person.open();
  const keyboard = await page.context().newCDPSession(page);
  // Enters text as a phone's keyboard does within a word, with the cursor after its 6 letters. The
  // composition isn't ended, so the search can't rely on the event for its end.
  const compose = () => keyboard.send('Input.imeSetComposition', { text: 'budget', selectionStart: 6, selectionEnd: 6 });
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  await expect(page.getByRole('searchbox', { name: '搜索录音' })).toBeFocused();
  await compose();
  await expect(page.locator('.kx-rl-found .kx-rl-row')).toHaveText([/Budget/]);
  await page.getByRole('button', { name: '取消' }).tap();
  await page.getByRole('button', { name: '全局搜索' }).tap();
  await expect(page.locator('#kx-gsearch-input')).toBeFocused();
  await compose();
  await expect(page.locator('.kx-gsearch-item').first()).toContainText('Budget');
});

test('the search works by keyboard alone, and doesn’t search for pinyin that is being typed', async ({ page, person }) => {
  person.has(...meetings(3), { title: '预算会' });
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).press('Enter');
  const found = page.locator('.kx-rl-found');
  const keyboard = await page.context().newCDPSession(page);
  await expect(found).toBeVisible();
  // A whole minute ahead, because a clock can't be stopped at a time that has passed.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 60_000);
  // The clock stands still now, so a search can start only when the test lets time pass.
  await keyboard.send('Input.imeSetComposition', { text: 'yu suan', selectionStart: 7, selectionEnd: 7 });
  await expect(page.getByRole('searchbox', { name: '搜索录音' })).toHaveValue('yu suan');
  // Longer than the pause before a search for finished words, and shorter than the one for words that are being composed.
  await page.clock.runFor(600);
  await expect(found.locator('.kx-rl-card, .kx-rl-empty'), 'results, or their placeholder').toHaveCount(0);
  // Puts the finished word in place of the pinyin, which ends the composition.
  await keyboard.send('Input.insertText', { text: '预算' });
  // The search waits for a timer, so the clock has to run again.
  await page.clock.resume();
  await expect(found.locator('.kx-rl-row')).toHaveText([/预算会/]);
  await page.keyboard.press('Escape');
  await expect(found).toHaveCount(0);
  // The focus has to return to the button where Enter was pressed, or a keyboard user would lose
  // their place.
  await expect(page.getByRole('button', { name: '搜索', exact: true })).toBeFocused();
});

test('with large text, long titles take two lines, and “back” returns to the row that was opened', async ({ page, person }) => {
  const title = '与林晓讨论第三季度预算和招聘计划';
  person.has(...meetings(90, title));
  await person.open();
  const name = page.locator('.kx-rl-t bdi');
  // Measured before the text is enlarged. The lines get higher too, so two of them take more than
  // twice this.
  const oneLine = (await name.first().boundingBox())!.height;
  await page.addStyleTag({ content: 'body { font-size: 21px } .kx-rl-t { font-size: 22px }' });
  await expect.poll(async () => (await name.first().boundingBox())!.height).toBeGreaterThan(2 * oneLine);

  const opened = row(page, `${title} 70`);
  // Rows get their real heights when they are scrolled into view: a trial tap waits until this one has stopped moving.
  await opened.tap({ trial: true });
  const before = (await opened.boundingBox())!.y;
  await opened.tap();
  await expect(minutes(page)).toBeVisible();
  await page.goBack();
  // A difference of less than 2 px is far below the height of a row, so it still counts as the
  // same place.
  await expect.poll(async () => Math.abs((await opened.boundingBox())!.y - before)).toBeLessThan(2);
});
