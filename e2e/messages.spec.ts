import { expect, test } from './site';

const message = (id: string, category: string, title: string, more: object = {}) => ({
  id,
  category,
  title,
  created_at: new Date().toISOString(),
  read_at: null,
  ...more,
});

// What is opened without a network has been fetched before.
test.use({ fetchesAhead: true });

test('a message opens the recording that it names, and the bell follows what is unread', async ({ page, person, site }) => {
  person.has({ title: '周会' }, { title: '客户会' });
  site.service.store.account(person.phone).shelves.notifications = [
    message('1', 'agent_done', '客户会的纪要好了', { payload: { record_id: 'r2' } }),
    // Some services number them.
    message('', 'system', '系统消息', { id: 2 }),
    message('3', 'approval_pending', '已处理', { read_at: 'x' }),
  ];
  await person.open();
  const bell = page.getByRole('button', { name: '消息中心，有未读消息' });
  await bell.evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  await expect(page.getByRole('dialog', { name: '消息中心' })).toHaveCount(1);
  await expect(page.getByText('2 条未读')).toBeVisible();
  await expect(page.getByRole('button', { name: '待确认 1' })).toBeVisible();

  await page.getByText('系统消息').tap();
  await expect(page.getByText('1 条未读')).toBeVisible();
  await page.getByText('客户会的纪要好了').tap();
  await expect(page.getByRole('heading', { name: '客户会' })).toBeVisible();
  await page.goBack();
  await expect(page.getByRole('button', { name: '消息中心', exact: true })).toBeVisible();
});

test('a failed list is never an empty one; marking all as read says so only when it is true', async ({ page, person, site }) => {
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
  // Nobody has seen it yet, and it is marked with the others.
  (site.service.store.account(person.phone).shelves.notifications as object[]).unshift(message('2', 'approval_pending', '邮件待确认'));
  await page.getByRole('button', { name: '全部标为已读' }).tap();
  await expect(page.getByText('全部已读', { exact: true })).toBeVisible();
  await expect(page.getByText('邮件待确认')).toBeVisible();
});

test('a message that is waited for comes into the open list', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: /消息中心/ }).tap();
  await expect(page.getByText('1 条未读')).toBeVisible();
  (site.service.store.account(person.phone).shelves.notifications as object[]).unshift(message('2', 'export_ready', '文档好了'));
  // It comes to stand where another one was: a finger that is on its way opens neither.
  const taps = page.evaluate(() => new Promise((resolve) => {
    const list = document.querySelector('#kx-msgs-list')!;
    const look = () => list.textContent!.includes('文档好了') && resolve(getComputedStyle(list).pointerEvents);
    new MutationObserver(look).observe(list, { childList: true, subtree: true });
  }));
  await page.clock.runFor(61_000);
  await expect(page.getByText('文档好了')).toBeVisible();
  expect(await taps).toBe('none');
  await expect(page.getByText('2 条未读')).toBeVisible();
});

test('a new user is welcomed once, however the welcome is closed', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => localStorage.removeItem('kx_onboarded'));
  await page.reload();
  const welcome = page.getByRole('dialog', { name: '欢迎使用 Odalen Halvane' });
  await expect(welcome).toBeVisible();
  await page.clock.install();
  await page.reload();
  await page.waitForFunction(() => '_updateBadge' in window.__kx_app);
  await page.clock.runFor(5000);
  await expect(welcome).toHaveCount(0);
});

test('a screen that could not be fetched ahead bothers nobody, and opens all the same', async ({ page, person }) => {
  await page.route(/assets\/sheet/, (route) => route.abort());
  const refused = page.waitForEvent('requestfailed', (request) => request.url().includes('assets/sheet'));
  await person.open();
  await refused;
  await page.unrouteAll();
  await page.getByRole('button', { name: '消息中心' }).tap();
  await expect(page.getByRole('dialog', { name: '消息中心' })).toBeVisible();
});

test('a service that is down for a moment only delays what is fetched ahead', async ({ page, person }) => {
  await page.clock.install();
  let refused = 0;
  // The request layer asks a second time by itself.
  await page.route('**/files.json', (route) =>
    ++refused > 2 ? route.continue() : route.fulfill({ status: 502, body: '<html>Bad Gateway</html>' }),
  );
  const fetched = page.waitForRequest(/assets\/sheet/);
  await person.open();
  await expect.poll(() => refused).toBe(2);
  await page.clock.fastForward(10_000);
  await fetched;
});
