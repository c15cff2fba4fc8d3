/*
 * Plays through how the phone's list and the page of an open recording keep up when recordings are
 * deleted, retried, renamed or read offline. Each test gives the person some recordings before
 * opening the page, then moves between list and recording with the helpers below. Another device
 * is played by editing the service's store directly, and refusals or slow replies come from faults
 * added to the service. Made recordings lie an hour apart with 会议 1 the newest, so the one after
 * 会议 126 is 会议 127. In several tests a read must have ended before the store is changed, or the
 * page would simply load the later state.
 */
import type { Page } from '@playwright/test';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { answerTo, gate, settle } from './timing';
import { drag } from './touch';

// Changes to a recording appear in the list, in its search and in the open recording alike.

const meetings = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    title: `会议 ${index + 1}`,
    summary: '讨论了排期。',
    transcript: '我们讨论了排期和预算。',
    created_at: new Date(Date.now() - index * 3_600_000).toISOString(),
  }));

/**
 * The title must match exactly, or 会议 1 would also find 会议 10. Hidden rows are left out, so a
 * count of 0 means that none is shown, not that none is in the document.
 */
const row = (page: Page, title: string) =>
  page.locator('.kx-rl-row').filter({ visible: true, has: page.getByText(title, { exact: true }) });
const heading = (page: Page) => page.locator('.kx-zdt-dh h1');
const back = (page: Page) => page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();

/**
 * Rows far down don't exist until the list has been scrolled, so this jumps to the bottom, which
 * moves as rows are added, until the title turns up. The bottom may lie past the row, so the row
 * itself is brought into view at the end.
 */
async function scrollTo(page: Page, title: string): Promise<void> {
  await expect(async () => {
    await page.locator('.phone-rec-list').evaluate((list) => list.scrollTo(0, list.scrollHeight));
    await expect(row(page, title)).toHaveCount(1, { timeout: 300 });
  }).toPass();
  await row(page, title).scrollIntoViewIfNeeded();
}

async function choose(page: Page, action: string): Promise<void> {
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: action }).tap();
}

test('deleting an open recording far down the list opens the next one and removes its row', async ({ page, person }) => {
  person.has(...meetings(130));
  await person.open();
  await scrollTo(page, '会议 126');
  await row(page, '会议 126').tap();
  await expect(heading(page)).toHaveText('会议 126');
  await choose(page, '删除录音');
  await page.locator('.kx-cfm-ok').tap();
  await expect(heading(page)).toHaveText('会议 127');
  // Keyboard users and screen readers continue at the next recording.
  await expect(heading(page)).toBeFocused();
  await back(page);
  await expect(page.getByText('共 129 段')).toBeVisible();
  // Loads the list to its end first: a row that merely hasn't been loaded yet would also count as
  // absent.
  await scrollTo(page, '会议 130');
  await expect(row(page, '会议 126')).toHaveCount(0);
  await expect(page.locator('.kx-rl-row')).toHaveCount(129);
});

test('a recording far down the list that can’t be deleted is listed again, even after more rows were loaded', async ({ page, person, site }) => {
  person.has(...meetings(200));
  site.service.faults.add({ path: 'records/*', method: 'DELETE', status: 500 });
  // The clock has to be in place before the page loads, so that the timers the page starts can be
  // moved forward below.
  await page.clock.install();
  await person.open();
  await scrollTo(page, '会议 110');
  await row(page, '会议 110').tap();
  await choose(page, '删除录音');
  await page.locator('.kx-cfm-ok').tap();
  await expect(heading(page)).toHaveText('会议 111');
  await back(page);
  await scrollTo(page, '会议 200');
  // Each attempt skips five seconds and fires the page's timers that fall due; three attempts
  // cover 15 seconds of page time in little real time.
  await expect(async () => {
    await page.clock.fastForward(5000);
    await expect(row(page, '会议 110')).toHaveCount(1, { timeout: 200 });
  }).toPass();
});

test('a row far down the list offers no retry after its missing minutes have been generated', async ({ page, person }) => {
  const held = meetings(130);
  // Index 119 is 会议 120, as titles count from 1. The empty summary with summary_failed makes its
  // row offer a retry.
  Object.assign(held[119]!, { summary: '', metadata: { summary_failed: true } });
  person.has(...held);
  await person.open();
  await scrollTo(page, '会议 120');
  await expect(row(page, '会议 120').getByRole('button', { name: '重试' })).toBeVisible();
  await row(page, '会议 120').getByText('会议 120').tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await expect(page.getByText('纪要已重新生成')).toBeVisible();
  await back(page);
  await expect(row(page, '会议 120')).toBeVisible();
  // The name matches as a part, so this rules out 重试中 as well as 重试.
  await expect(row(page, '会议 120').getByRole('button', { name: '重试' })).toHaveCount(0);
});

test('deleting an open recording leads to the list if the next one was deleted on another device', async ({ page, person, site }) => {
  person.has(...meetings(3));
  await person.open();
  await row(page, '会议 1').tap();
  await expect(page.getByText('讨论了排期。')).toBeVisible();
  // Index 1 is 会议 2, the one that would be opened next. The page isn't told and still has its row.
  site.service.store.account(person.phone).records.splice(1, 1);
  await choose(page, '删除录音');
  await page.locator('.kx-cfm-ok').tap();
  await expect(row(page, '会议 3')).toBeVisible();
  await expect(page.locator('.kx-rl-row')).toHaveCount(1);
});

test('deleting the last opened recording in the list makes the next one the open recording', async ({ page, person }) => {
  person.has(...meetings(3));
  await person.open();
  await row(page, '会议 2').tap();
  await expect(heading(page)).toHaveText('会议 2');
  await back(page);
  const { x, y, width, height } = (await row(page, '会议 2').boundingBox())!;
  await drag(page, [x + width / 2, y + height / 2], [x + width / 2 - 120, y + height / 2]);
  await row(page, '会议 2').getByRole('button', { name: '删除' }).tap();
  await page.locator('.kx-cfm-ok').tap();
  // The list is on screen, so the open recording is compared in the page's own state. It is polled
  // because that state may change only after the tap has returned.
  await expect.poll(() => page.evaluate(() => [window.__kx_app.activeId, window.__kx_app.activeRecord?.title])).toEqual(['r3', '会议 3']);
});

test('deleting an opened search result removes its row without requesting all results again', async ({ page, person, site }) => {
  person.has(...meetings(130));
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  await page.getByLabel('搜索录音').fill('会议');
  await scrollTo(page, '会议 130');
  await row(page, '会议 126').tap();
  await choose(page, '删除录音');
  await page.locator('.kx-cfm-ok').tap();
  await expect(heading(page)).toHaveText('会议 127');
  const asked = () => site.service.log.filter(({ path }) => path.startsWith('records/search')).length;
  const before = asked();
  const searchedAgain = page.waitForResponse('**/records/search?*');
  await back(page);
  await (await searchedAgain).finished();
  await expect(page.getByText('· 没有更多了 ·').filter({ visible: true })).toBeVisible();
  await expect(page.locator('.kx-rl-found .kx-rl-row')).toHaveCount(129);
  await expect(row(page, '会议 126')).toHaveCount(0);
  // Up to two more requests are fine: with 4 before, 6 passes and 7 fails.
  expect(asked()).toBeLessThan(before + 3);
});

test('a recording whose retry has failed can be retried again, even while another retry is running', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '没成的', metadata: { asr_failed: true } }, { id: 'b', title: '也没成的', metadata: { asr_failed: true } });
  await person.open();
  site.service.faults.add({ path: 'records/b/reprocess', method: 'POST', delayMs: 60_000 });
  const line = gate();
  // The reply is a success by its status, yet its metadata still says asr_failed: the call worked,
  // the retry did not. It is held back until the gate opens, so that the running state can be seen
  // first.
  site.service.faults.add({
    path: 'records/a/reprocess',
    method: 'POST',
    status: 200,
    until: line.opened,
    body: '{"ok":true,"data":{"id":"a","metadata":{"asr_failed":true}}}',
  });
  await row(page, '也没成的').getByRole('button', { name: '重试' }).tap();
  await expect(row(page, '也没成的').getByRole('button', { name: '重试中' })).toBeDisabled();
  const asked = () => site.service.log.filter(({ path }) => path === 'records/a/reprocess').length;
  const before = asked();
  // The exact title matters here, since 也没成的 contains 没成的. The double click must lead to a single
  // request, as the count at the end checks.
  await row(page, '没成的').getByRole('button', { name: '重试' }).dblclick();
  await expect(row(page, '没成的').getByRole('button', { name: '重试中' })).toBeDisabled();
  line.open();
  // Without exact, 重试 would also match the button while it still reads 重试中.
  await expect(row(page, '没成的').getByRole('button', { name: '重试', exact: true })).toBeEnabled();
  expect(asked()).toBe(before + 1);
});

test('a recording that is being processed again can’t be retried meanwhile', async ({ page, person, site }) => {
  // The service must still be working on it when the page reads it again.
  site.service.stepMs = 600_000;
  person.has({ id: 'a', title: '没成的', summary: '好', transcript: '我们讨论了排期。', metadata: { pipeline_failed: true } });
  await person.open();
  await row(page, '没成的').getByRole('button', { name: '重试' }).tap();
  // The pattern ends with the id, so this waits for the recording to be read again, not for the
  // reply to the retry itself.
  await page.waitForResponse('**/records/a');
  await expect(row(page, '没成的').getByRole('button', { name: '重试中' })).toBeDisabled();
});

test('the list shows changes by other devices on return to the page, or when a deleted row is tapped', async ({ page, person, site }) => {
  person.has(...meetings(130));
  await person.open();
  await scrollTo(page, '会议 126');
  // This is the service's own array. It has to be changed in place, as below; a filtered copy
  // would leave the service with the old recordings.
  const { records } = site.service.store.account(person.phone);
  records.splice(records.findIndex(({ final }) => final.title === '会议 126'), 1);
  const listed = answerTo(page, /\/records$/);
  await row(page, '会议 126').tap();
  await expect(row(page, '会议 126')).toHaveCount(0);
  await expect(row(page, '会议 127')).toHaveCount(1);
  // The next read would share this one's answer, which is from before the changes.
  await listed;
  await settle(page);
  person.has({ id: 'new', title: '在别处录的' });
  records.splice(records.findIndex(({ final }) => final.title === '会议 127'), 1);
  records.find(({ final }) => final.title === '会议 128')!.final.title = '在别处改名';
  // document.hidden is left false, so the bare event reads as a return to the page.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(row(page, '在别处录的')).toHaveCount(1);
  await expect(row(page, '在别处改名')).toHaveCount(1);
  await expect(row(page, '会议 127')).toHaveCount(0);
});

test('a recording that was deleted on another device is gone after a start; who is reading it may finish', async ({ page, person, site }) => {
  person.has(...meetings(2));
  const { records } = site.service.store.account(person.phone);
  const stored = () => page.evaluate(() => localStorage.getItem('kx_active_cache_v1') ?? '');
  await person.open();
  await row(page, '会议 1').tap();
  await expect.poll(stored).toContain('会议 1');
  await back(page);
  records.shift();
  await page.reload();
  await expect.poll(stored).toContain('会议 2');
  expect(await page.evaluate(() => window.__kx_app.activeRecord?.title)).toBe('会议 2');

  await row(page, '会议 2').tap();
  await expect(page.getByText('讨论了排期。')).toBeVisible();
  records.shift();
  await page.reload();
  // The saved copy is gone, but the text stays on screen for whoever was reading it; only the next
  // start finds nothing to show.
  await expect.poll(stored).toBe('');
  await expect(page.getByText('讨论了排期。')).toBeVisible();
  await page.reload();
  await expect(page.getByText('还没有录音')).toBeVisible();
});

test('on return, an open recording shows what another device has changed; one that was deleted there can still be read', async ({
  page, person, site,
}) => {
  person.has(...meetings(2));
  const { records } = site.service.store.account(person.phone);
  const comeBack = async () => {
    await setHidden(page, true);
    await setHidden(page, false);
  };
  records[0]!.final.todos = [{ title: '发报价' }];
  await person.open();
  await row(page, '会议 1').tap();
  await expect(page.getByText('讨论了排期。')).toBeVisible();
  await page.getByRole('checkbox', { name: '发报价' }).focus();
  await settle(page);
  Object.assign(records[0]!.final, { title: '在别处改名', summary: '在别处重写。', todos: [{ title: '订会议室' }, { title: '发报价' }] });
  // The todos may have moved: taps on them are ignored for a moment, for they were meant for another one.
  const taps = page.evaluate(() => new Promise((resolve) => {
    const body = document.querySelector('.kx-zdt-scr')!;
    // Answers once the new summary is in the document. The styles are read in a timeout, after the
    // code that made the change has finished its turn.
    const look = () => body.textContent!.includes('在别处重写。') && setTimeout(() =>
      resolve(['.tick', '.z-para'].map((name) => getComputedStyle(body.querySelector(name)!).pointerEvents)));
    new MutationObserver(look).observe(body, { childList: true, subtree: true, characterData: true });
  }));
  await comeBack();
  await expect(heading(page)).toHaveText('在别处改名');
  await expect(page.getByText('在别处重写。')).toBeVisible();
  // The ticks are blocked while the text beside them isn't. The watch began before the return,
  // since the block might be over by the time an ordinary check looked.
  expect(await taps).toEqual(['none', 'auto']);
  // Nor does a key press tick the todo that has taken the place of the focused one.
  await page.keyboard.press('Space');
  await expect(page.getByRole('checkbox', { checked: true })).toHaveCount(0);
  records.shift();
  const notFound = answerTo(page, /\/records\/r1$/);
  await comeBack();
  await notFound;
  // Gives the page time to act on the reply; checked at once, the text would still be there in any
  // case.
  await settle(page);
  await expect(page.getByText('在别处重写。')).toBeVisible();
  // It isn't there at the next start.
  expect(await page.evaluate(() => localStorage.getItem('kx_active_cache_v1'))).toBeNull();
});

test('who returns to a recording in progress that another device has deleted is told so, and led to the list', async ({ page, person, site }) => {
  // With a step of 1e9 ms, more than 11 days, the processing can't move on during the test.
  site.service.stepMs = 1e9;
  person.has(...meetings(2));
  const { records } = site.service.store.account(person.phone);
  // Makes the recording count as just begun, hence 纪要正在生成 below, although it was given a summary.
  records[0]!.since = Date.now();
  await person.open();
  await row(page, '会议 1').tap();
  await expect(page.getByText('纪要正在生成')).toBeVisible();
  await settle(page);
  records.shift();
  await setHidden(page, true);
  await setHidden(page, false);
  await expect(page.locator('#kx-toast')).toHaveText('没有找到');
  await expect(row(page, '会议 2')).toBeVisible();
});

test('a recording that another device deletes during its processing doesn’t come back with a step forward', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  person.has(...meetings(1));
  const { records } = site.service.store.account(person.phone);
  records[0]!.since = Date.now();
  await person.open();
  await row(page, '会议 1').tap();
  await expect(page.getByText('纪要正在生成')).toBeVisible();
  await back(page);
  // Removed while the list is shown, so that the step forward in the history leads to a recording
  // that no longer exists.
  records.shift();
  await page.goForward();
  await expect(page.getByText('没有找到')).toBeVisible();
  await expect(page.getByText('还没有录音')).toBeVisible();
});

test('recordings that were opened before can be read offline', async ({ page, person, context }) => {
  person.has(...meetings(3));
  await person.open();
  for (const title of ['会议 1', '会议 2']) {
    await row(page, title).tap();
    await expect(heading(page)).toHaveText(title);
    // The title is shown before the recording has been read.
    await expect(page.locator('.kx-zdt-scr')).toContainText('讨论了排期。');
    await back(page);
  }
  await context.setOffline(true);
  await row(page, '会议 1').tap();
  await expect(heading(page)).toHaveText('会议 1');
  // The transcript tab was not opened while online, so its text has to come from what was kept
  // when the recording was read.
  await page.getByRole('tab', { name: '转写' }).tap();
  await expect(page.getByText('我们讨论了排期和预算。')).toBeVisible();
});
