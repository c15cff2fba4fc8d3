/*
 * Drives the message centre and the prefetching of screens in a browser against the local service.
 * The message tests put rows straight into the account's notifications shelf and follow them to
 * the screens they lead to, comparing the counts shown with what the service holds. The page isn't
 * told of a later change to the shelf, so a new row shows up only after another request. The
 * prefetch tests listen for or refuse requests, which has to be set up before the page opens.
 */
import { workOf } from '../local/service/agent';
import { drafted } from './drafted';
import { expect, test } from './site';
import { settle } from './timing';

/**
 * The extra fields are spread last, so they win over the defaults: message('', 'system', '系统消息', {
 * id: 2 }) has the number 2 as its id. Without a read_at among them, the message is unread.
 */
const message = (id: string, category: string, title: string, more: object = {}) => ({
  id,
  category,
  title,
  created_at: new Date().toISOString(),
  read_at: null,
  ...more,
});

// Some of these tests are about prefetching.
test.use({ fetchesAhead: true });

test('a message opens its recording, and the bell shows whether there are unread messages', async ({ page, person, site }) => {
  person.has({ title: '周会' }, { title: '客户会' });
  const messages = [
    message('1', 'agent_done', '客户会的纪要好了', { payload: { record_id: 'r2' } }),
    // Some services send numbers as ids.
    message('', 'system', '系统消息', { id: 2 }),
    message('3', 'approval_pending', '已处理', { read_at: 'x' }),
  ];
  // The service gets this very array, not a copy made here, so the poll below can watch read_at
  // change in the test's own objects.
  site.service.store.account(person.phone).shelves.notifications = messages;
  await person.open();
  const bell = page.getByRole('button', { name: '消息中心，有未读消息' });
  // Both clicks happen in one callback, before the page can do anything that waits. The second
  // must not add another dialog, hence the count of 1 below.
  await bell.evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await expect(page.getByRole('dialog', { name: '消息中心' })).toHaveCount(1);
  await expect(page.getByText('2 条未读')).toBeVisible();
  await expect(page.getByRole('button', { name: '待确认 1' })).toBeVisible();

  await page.getByText('系统消息').tap();
  await expect(page.getByText('1 条未读')).toBeVisible();
  // The service marks only the opened one as read.
  await expect.poll(() => messages.map(({ read_at }) => !!read_at)).toEqual([false, true, true]);
  await page.getByText('客户会的纪要好了').tap();
  await expect(page.getByRole('heading', { name: '客户会' })).toBeVisible();
  await page.goBack();
  // Names match by substring otherwise, and the label for unread messages begins with the same
  // words.
  await expect(page.getByRole('button', { name: '消息中心', exact: true })).toBeVisible();
});

test('a list of messages that failed to load can be retried; a failure to mark all as read is reported', async ({ page, person, site }) => {
  await person.open();
  site.service.faults.add({ path: 'notifications', status: 500 });
  await page.getByRole('button', { name: /消息中心/ }).tap();
  const failure = page.getByText('加载失败 · 点击重试');
  await expect(failure).toBeVisible();
  site.service.faults.clear();
  await failure.tap();
  await expect(page.getByText('1 条未读')).toBeVisible();

  site.service.faults.add({ path: 'notifications/read', status: 500 });
  await page.getByRole('button', { name: '全部标为已读' }).tap();
  await expect(page.locator('#kx-toast')).toHaveText('网络不稳，请稍后再试');
  await expect(page.getByText('1 条未读')).toBeVisible();
  site.service.faults.clear();
  // A message that has arrived since is marked as read too, so it must be displayed.
  (site.service.store.account(person.phone).shelves.notifications as object[]).unshift(message('2', 'approval_pending', '邮件待确认'));
  await page.getByRole('button', { name: '全部标为已读' }).tap();
  await expect(page.getByText('全部已读', { exact: true })).toBeVisible();
  // Only the todos list a draft that has no recording.
  await page.getByText('邮件待确认').tap();
  await expect(page.locator('.active[data-proto-state="todohub"]')).toBeVisible();
});

test('a message shows its matter on a screen that was left on another filter; a step back to that screen keeps the user\'s', async ({
  page, person, site,
}) => {
  site.service.store.account(person.phone).shelves.notifications = [
    message('1', 'approval_pending', '邮件待确认'),
    message('2', 'commitment_overdue', '承诺逾期'),
    message('3', 'weekly_digest', '周报来了'),
  ];
  const promise = { owner: '小林', due: '2026-01-03' };
  person.has({ people: ['小林'], todos: [{ title: '寄合同', owner: '小林' }] });
  await person.open();
  const go = (view: string) => page.evaluate((to) => window.__kxNavigateTo(to), view);
  // Each row holds the message's title, the screen it leads to, a filter left on there, and the
  // filter the message needs. For the second: 已兑现 0 is chosen, the message switches to 逾期 1, 已兑现 0
  // is chosen again, and going back from another screen must still show it.
  for (const [title, view, other, wanted] of [
    ['邮件待确认', 'todohub', '已办', /^今天/],
    ['承诺逾期', 'initiatives', '已兑现 0', '逾期 1'],
    ['周报来了', 'insight', '最近 30 天', '最近 7 天'],
  ] as const) {
    // Looks only at the active view and only at a pressed button, so being visible means being
    // selected. It is evaluated anew at each use, so it follows the change of screens.
    const filter = (name: string | RegExp) => page.locator('.phone-view.active').getByRole('button', { name, pressed: true });
    const choose = () => page.locator('.phone-view.active').getByRole('button', { name: other }).press('Enter');
    await go(view);
    await choose();
    await go('rec');
    // The replies that the page has kept don't know this promise.
    if (view === 'initiatives') person.has({ people: ['小林'], todos: [{ title: '发报价', ...promise }] });
    await page.getByRole('button', { name: /消息中心/ }).press('Enter');
    await page.getByText(title).tap();
    await expect(filter(wanted)).toBeVisible();
    await choose();
    await go('me');
    await page.goBack();
    await expect(filter(other)).toBeVisible();
  }
});

test('a message about a draft of the general chat leads to all that wait there, also those too old for the list of todos', async ({ page, person, site }) => {
  const account = site.service.store.account(person.phone);
  const { runs } = workOf(account);
  drafted(account, '', '新报价');
  // The copies need an existing run, so a draft is made first. They have nothing pending and count
  // as done: they only fill up the list of runs.
  for (let index = 0; index < 50; index++) runs.push({ ...runs[0]!, id: `${index}`, pending_approvals: [], status: 'done' });
  drafted(account, '', '旧报价');
  account.shelves.notifications = [message('1', 'approval_pending', '邮件待确认')];
  await person.open();
  await page.getByRole('button', { name: /消息中心/ }).tap();
  await page.getByText('邮件待确认').tap();
  await page.getByRole('button', { name: '旧报价 · 王总' }).tap();
  await page.getByRole('button', { name: /^确认发送/ }).tap();
  await expect.poll(() => workOf(account).sent.map(({ subject }) => subject)).toEqual(['旧报价']);
});

test('a new message appears in the open message centre', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: /消息中心/ }).tap();
  await expect(page.getByText('1 条未读')).toBeVisible();
  (site.service.store.account(person.phone).shelves.notifications as object[]).unshift(message('2', 'export_ready', '文档好了'));
  // The new row moves the others: taps are ignored for a moment, for they were meant for another message.
  const taps = page.evaluate(() => new Promise((resolve) => {
    // This promise starts before the clock moves and is awaited only at the end, so the observer
    // is in place when the row comes.
    const list = document.querySelector('#kx-msgs-list')!;
    // The style is read right when the row is noticed. Asked for from the test later, it could
    // have changed back already.
    const look = () => list.textContent!.includes('文档好了') && resolve(getComputedStyle(list).pointerEvents);
    new MutationObserver(look).observe(list, { childList: true, subtree: true });
  }));
  await page.clock.runFor(61_000);
  await expect(page.getByText('文档好了')).toBeVisible();
  expect(await taps).toBe('none');
  await expect(page.getByText('2 条未读')).toBeVisible();
});

test('the welcome dialog is shown only once, even if it was left by a reload', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => localStorage.removeItem('kx_onboarded'));
  await page.reload();
  const welcome = page.getByRole('dialog', { name: '欢迎使用 Odalen Halvane' });
  await expect(welcome).toBeVisible();
  // Installed only for the next load, whose timers can then be run through. If the welcome came
  // back after a delay of up to five seconds, the run below would bring it out.
  await page.clock.install();
  await page.reload();
  // Running the clock earlier could miss timers that the app hasn't set yet.
  await page.waitForFunction(() => '_updateBadge' in window.__kx_app);
  await page.clock.runFor(5000);
  await settle(page);
  await expect(welcome).toHaveCount(0);
});

test('a screen whose code failed to prefetch causes no message, and opens when it is needed', async ({ page, person }) => {
  // The files are fetched by plain requests first, and only their imports fail.
  await page.route(/assets\/(results|panel|sheet)-/, (route) => (route.request().resourceType() === 'fetch' ? route.continue() : route.abort()));
  // The messages are imported after the search.
  const refused = page.waitForEvent('requestfailed', (request) => request.url().includes('assets/sheet'));
  await person.open();
  await refused;
  await settle(page);
  await expect(page.getByText('这部分没有加载出来')).toHaveCount(0);
  await page.unrouteAll();
  await page.getByRole('button', { name: '消息中心' }).tap();
  await expect(page.getByRole('dialog', { name: '消息中心' })).toBeVisible();
});

test('prefetching goes on after a short outage of the service', async ({ page, person }) => {
  await page.clock.install();
  let refused = 0;
  // The request layer repeats a failed request once by itself.
  await page.route('**/files.json', (route) =>
    ++refused > 2 ? route.continue() : route.fulfill({ status: 502, body: '<html>Bad Gateway</html>' }),
  );
  const fetched = page.waitForRequest(/assets\/sheet/);
  await person.open();
  // The first two requests get a 502, the third goes through. So this waits for the first try and
  // its repetition, before the clock skips the pause until the next.
  await expect.poll(() => refused).toBe(2);
  await page.clock.fastForward(10_000);
  await fetched;
});

test('a prefetched screen is drawn together with the switch to it, without an empty frame', async ({ page, person }) => {
  // Imported last.
  const last = page.waitForRequest((request) => request.resourceType() === 'script' && request.url().includes('assets/report-sheet'));
  await person.open();
  await last;
  // The switch and the reading share one synchronous callback, so the browser can't draw in
  // between. Text that came after a wait would be missing here.
  const drawn = await page.evaluate(() => {
    window.__kxNavigateTo('me');
    return document.querySelector('.phone-view.active')?.textContent;
  });
  expect(drawn).toContain('录音设置');
});
