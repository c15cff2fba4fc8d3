import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { refusal } from './refusal';
import { expect, test } from './site';
import { gate } from './timing';
import { drag } from './touch';

const HOUR = 3_600_000;
const meetings = (count: number, title = '会议') =>
  Array.from({ length: count }, (_, index) => ({
    title: `${title} ${index + 1}`,
    created_at: new Date(Date.now() - index * HOUR).toISOString(),
  }));

const rows = (page: Page) => page.locator('.kx-rl-row');
const row = (page: Page, title: string) => rows(page).filter({ has: page.getByText(title, { exact: true }) });
const scrollTop = (page: Page) => page.locator('.phone-rec-list').evaluate((list) => list.scrollTop);
const minutes = (page: Page) => page.locator('.phone-view.active[data-proto-state="summary"]');

async function centre(page: Page, title: string): Promise<[number, number]> {
  const box = (await row(page, title).boundingBox())!;
  return [box.x + box.width / 2, box.y + box.height / 2];
}

/** Swipes are followed once the first screen stands. */
async function uncover(page: Page, title: string): Promise<void> {
  const [x, y] = await centre(page, title);
  await expect(async () => {
    await drag(page, [x, y], [x - 120, y + 10]);
    await expect(row(page, title)).toHaveClass(/open/, { timeout: 300 });
  }).toPass();
}

test('swipe, scroll, pull and tap each do one thing', async ({ page, person, site }) => {
  person.has(...meetings(30));
  await person.open();
  const [x, y] = await centre(page, '会议 2');

  // A swipe uncovers the button; the next tap only covers it again.
  await uncover(page, '会议 2');
  await expect(async () => {
    // On a busy machine a tap can last so long that it is none.
    if (await page.locator('.kx-rl-row.open').count()) await row(page, '会议 4').tap();
    await expect(page.locator('.kx-rl-row.open')).toHaveCount(0, { timeout: 1000 });
  }).toPass();
  await expect(page.locator('[data-proto-state="rec"]')).toHaveClass(/active/);
  await drag(page, [x, y], [x - 40, y]);
  await expect(page.locator('.kx-rl-row.open')).toHaveCount(0);

  // A scroll moves the list and opens nothing.
  await drag(page, [x, y + 200], [x + 15, y - 60]);
  await expect.poll(() => scrollTop(page)).toBeGreaterThan(150);
  await drag(page, [x, y], [x, y + 100]);
  const asked = () => site.service.log.filter(({ path }) => path === 'records').length;
  const before = asked();
  await page.locator('.phone-rec-list').evaluate((list) => list.scrollTo(0, 0));

  // A pull at the top refreshes, once.
  person.has({ title: '刚刚的会议' });
  // A finger that is on its way to a row when another one comes in its place opens neither.
  const hit = page.evaluate(([x, y]) => new Promise((resolve) => {
    new MutationObserver(() => {
      if (!document.querySelector('.phone-rec-list')!.textContent!.includes('刚刚的会议')) return;
      resolve(document.elementFromPoint(x, y)!.closest('.kx-rl-row')?.textContent);
    }).observe(document.querySelector('.phone-rec-list')!, { childList: true, subtree: true });
  }), [x, y] as const);
  await drag(page, [x, y], [x + 5, y + 140]);
  await expect(row(page, '刚刚的会议')).toBeVisible();
  expect(await hit).toBeUndefined();
  expect(asked()).toBe(before + 1);
  await expect(page.locator('.kx-rl-ptr')).toBeHidden();
  await expect(page.locator('[data-proto-state="rec"]')).toHaveClass(/active/);

  await row(page, '会议 2').tap();
  await expect(minutes(page)).toBeVisible();
});

test('coming back from the minutes shows the list where it was', async ({ page, person }) => {
  // All of one day: each day begins with a first row.
  person.has(...meetings(30).map(({ title }) => ({ title })));
  await person.open();
  // A line stands between rows, and above the first of them there is none.
  const faces = page.locator('.kx-rl-face');
  await expect(faces.nth(0)).toHaveCSS('background-image', 'none');
  await expect(faces.nth(1)).not.toHaveCSS('background-image', 'none');
  await row(page, '会议 25').scrollIntoViewIfNeeded();
  // The record card has made room.
  await expect(page.locator('.kx-rl-away')).toHaveCount(1);
  const before = await scrollTop(page);
  // With a mouse: many computers have a touch screen too.
  await row(page, '会议 25').click();
  await expect(minutes(page)).toBeVisible();
  await page.getByRole('button', { name: '返回' }).first().tap();
  await expect(row(page, '会议 25')).toBeInViewport();
  expect(await scrollTop(page)).toBe(before);
});

async function remove(page: Page, title: string): Promise<void> {
  await uncover(page, title);
  // On a busy machine a tap can last so long that it is none.
  await expect(async () => {
    await row(page, title).getByRole('button', { name: '删除' }).tap();
    await expect(page.locator('.kx-cfm-ok')).toBeVisible({ timeout: 1000 });
  }).toPass();
  await page.locator('.kx-cfm-ok').tap();
  await expect(row(page, title)).toHaveCount(0);
}

test('deleted recordings go at once, one as quickly after the other as a finger swipes, whatever the first answer', async ({
  page, person, site,
}) => {
  person.has(...meetings(4));
  site.service.faults.add({ path: 'records/*', method: 'DELETE', status: 500, times: 1 });
  await person.open();
  await remove(page, '会议 2');
  expect(site.service.shownRecords(person.phone)).toHaveLength(4);
  await remove(page, '会议 3');
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
  await expect(rows(page)).toHaveCount(2);
});

test('a recording that the service keeps comes back, also when more of the list was read meanwhile', async ({ page, person, site }) => {
  person.has(...meetings(130));
  site.service.faults.add({ path: 'records/*', method: 'DELETE', status: 500 });
  await page.clock.install();
  await person.open();
  await remove(page, '会议 1');
  const list = page.locator('.phone-rec-list');
  await expect(async () => {
    await list.evaluate((list) => list.scrollTo(0, list.scrollHeight));
    await expect(row(page, '会议 130')).toHaveCount(1, { timeout: 300 });
  }).toPass();
  await list.evaluate((list) => list.scrollTo(0, 0));
  await expect(async () => {
    await page.clock.runFor(5000);
    await expect(row(page, '会议 1')).toBeVisible({ timeout: 200 });
  }).toPass();
});

test('the service finds what the list has not loaded; without a network the device searches itself', async ({ page, person, context }) => {
  person.has(...meetings(130, '例会'), { title: 'R&D 预算', summary: '讨论预算', created_at: '2020-01-01T00:00:00Z' });
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  const input = page.getByLabel('搜索录音');
  await input.pressSequentially('r&d');
  await expect(rows(page).filter({ visible: true })).toHaveText([/R&D 预算/]);
  await expect(page.locator('mark')).toHaveText(['R&D']);

  await context.setOffline(true);
  await input.fill('例会 7');
  await expect(page.getByText('离线 · 仅显示本机已有内容')).toBeVisible();
  await context.setOffline(false);
  await expect(page.getByText('· 没有更多了 ·').filter({ visible: true })).toBeVisible();

  await page.getByRole('button', { name: '取消' }).tap();
  await expect(row(page, '例会 1')).toBeVisible();
});

test('a list that cannot be loaded says so and loads on request', async ({ page, person, site }) => {
  person.has(...meetings(2));
  site.service.faults.add({ path: 'records*', status: 503 });
  await person.open();
  await expect(page.getByText('录音库暂时无法加载')).toBeVisible({ timeout: 15_000 });
  site.service.faults.clear();
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(rows(page)).toHaveCount(2);
});

test('local work is listed with what can be done about it', async ({ page, person }) => {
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
    await window.__kxEnqueueOffline('web', sound('太长的录音'), 'HTTP 413 — {"error":{"message":"超出上限"}}', 'terminal');
  });
  const task = (title: string) => page.locator('.kx-rl-task').filter({ hasText: title });
  await expect(task('太长的录音')).toContainText('超出上限 · 原音仍在本机');
  await expect(page.getByText('还没有录音')).toHaveCount(0);

  await task('太长的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '保留录音' }).tap();
  await expect(page.locator('.kx-cfm-ok')).toHaveCount(0);
  await expect(task('太长的录音')).toBeVisible();
  await task('太长的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '确认删除' }).tap();
  await expect(task('太长的录音')).toHaveCount(0);
  await expect(task('等待的录音')).toContainText('等待上传');

  await page.evaluate(async () => {
    Object.assign(window, { KestroNative: {
      discardRecording: () => Promise.reject(new Error('busy')),
      listRecoverable: async () => ({ items: [{ id: 'n', state: 'ready', ext: 'm4a', uri: URL.createObjectURL(new Blob(['said'])) }] }),
    } });
    await window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '超出单条时长上限', 'terminal');
  });
  const saved = page.waitForEvent('download');
  await task('外壳的录音').getByRole('button', { name: '导出原音' }).tap();
  expect(await readFile(await (await saved).path(), 'utf8')).toBe('said');
  await task('外壳的录音').getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '确认删除' }).tap();
  await expect(page.getByText('删除失败')).toBeVisible();
  await expect(task('外壳的录音')).toBeVisible();
});

test('what was deleted in another tab is gone once the user is back', async ({ page, person, context }) => {
  await person.open();
  await page.waitForFunction(() => '__kxEnqueueOffline' in window);
  await page.evaluate(() => window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '', 'terminal'));
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  const task = other.locator('.kx-rl-task');
  await expect(task).toBeVisible();
  await page.evaluate(async () => window.__kxDeleteOffline((await window.__kxOfflineSummary()).items[0]!.id));
  await other.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(task).toHaveCount(0);
  await other.close();
});

test('whoever taps again until a slow line has brought the answer is asked once', async ({ page, person }) => {
  let bring = () => {};
  const line = new Promise<void>((resolve) => (bring = resolve));
  await page.route('**/assets/library-*.js', async (route) => {
    await line;
    await route.continue();
  });
  await person.open();
  await page.waitForFunction(() => '__kxEnqueueOffline' in window);
  await page.evaluate(() => window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '', 'terminal'));
  for (let tap = 0; tap < 3; tap++) await page.getByRole('button', { name: '删除本机录音' }).tap();
  bring();
  await page.getByRole('button', { name: '保留录音' }).tap();
  await expect(page.locator('.kx-cfm-ok')).toHaveCount(0);
});

test('an interrupted recording that is finished by hand shows that it is worked on, and is worked on once', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => {
    const shell = {
      listRecoverable: async () => ({
        items: [{ id: 'n', title: '中断的录音', state: 'interrupted', startedAt: Date.now() - 3_600_000, finalizeAttempts: 3 }],
      }),
      recoverRecording: () =>
        new Promise((_, reject) => addEventListener('merge-fails', () => reject(new Error('no space')), { once: true })),
    };
    Object.assign(window, { KestroNative: shell });
    window.dispatchEvent(new Event('kx-offline-queue-change'));
  });
  const task = page.locator('.kx-rl-task').filter({ hasText: '中断的录音' });
  // Tapped twice, before the code for it has come.
  await task.getByRole('button', { name: '重试' }).evaluate((button: HTMLElement) => [1, 2].forEach(() => button.click()));
  await expect(task).toContainText('原音已存本机');
  await expect(task.getByRole('button')).toHaveCount(0);
  await page.evaluate(() => dispatchEvent(new Event('merge-fails')));
  await expect(task.getByRole('button', { name: '重试' })).toBeVisible();
  await expect(task).toHaveCount(1);
});

test('a failed import explains itself and can be removed', async ({ page, person, site }) => {
  await person.open();
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(400, 'BAD_AUDIO', '没有音轨') });
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.getByRole('button', { name: '导入录音' }).tap()]);
  await chooser.setFiles({ name: '访谈.mp3', mimeType: 'audio/mpeg', buffer: Buffer.alloc(9000, 1) });
  await page.locator('[data-kx-overlay]').getByRole('button', { name: /导入|上传|开始/ }).last().tap();
  const task = page.locator('.kx-rl-task.fail').filter({ hasText: '访谈' });
  await task.locator('.kx-rl-task-act').first().tap();
  const sheet = page.locator('[data-kx-overlay="import-failure"]');
  await expect(sheet).toContainText('访谈.mp3');
  await sheet.getByRole('button', { name: '移除记录' }).tap();
  await expect(task).toHaveCount(0);
});

test('nothing of a list or a search is left for the next user, nor comes late, nor waits for their back key', async ({
  page, person, site,
}) => {
  person.has(...meetings(3));
  await page.addInitScript(() => {
    const awaited: AbortSignal[] = [];
    window.CloseWatcher = class {
      onclose = null;
      constructor({ signal }: { signal: AbortSignal }) {
        awaited.push(signal);
      }
    };
    Object.assign(window, { backAwaited: () => awaited.filter(({ aborted }) => !aborted).length });
  });
  await person.open();
  await expect(rows(page)).toHaveCount(3);
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  await expect.poll(() => page.evaluate('backAwaited()')).toBe(1);
  const line = gate();
  site.service.faults.add({ path: 'records/r1', until: line.opened });
  await page.evaluate(() => Object.assign(window, { late: window.__kxReclib.refreshRecord('r1') }));
  await page.evaluate(() => window.KestroAuth.logout());
  await expect(rows(page)).toHaveCount(0);
  line.open();
  expect(await page.evaluate(() => (window as unknown as { late: Promise<boolean> }).late)).toBe(false);
  await expect(rows(page)).toHaveCount(0);
  expect(await page.evaluate('backAwaited()')).toBe(0);
});

test('words that a keyboard goes on marking as unfinished are found after a rest', async ({ page, person }) => {
  person.has(...meetings(3), { title: 'Budget' });
  await person.open();
  const keyboard = await page.context().newCDPSession(page);
  const write = () => keyboard.send('Input.imeSetComposition', { text: 'budget', selectionStart: 6, selectionEnd: 6 });
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  await expect(page.getByRole('searchbox', { name: '搜索录音' })).toBeFocused();
  await write();
  await expect(page.locator('.kx-rl-found .kx-rl-row')).toHaveText([/Budget/]);
  await page.getByRole('button', { name: '取消' }).tap();
  await page.getByRole('button', { name: '全局搜索' }).tap();
  await expect(page.locator('#kx-gsearch-input')).toBeFocused();
  await write();
  await expect(page.locator('.kx-gsearch-item').first()).toContainText('Budget');
});

test('a search is led by keys alone, and letters that are becoming a word are none yet', async ({ page, person }) => {
  person.has(...meetings(3), { title: '预算会' });
  await page.clock.install();
  await person.open();
  await page.getByRole('button', { name: '搜索', exact: true }).press('Enter');
  const found = page.locator('.kx-rl-found');
  const keyboard = await page.context().newCDPSession(page);
  await expect(found).toBeVisible();
  // Longer than the pause after which a search begins, and shorter than a rest within a word.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
  await keyboard.send('Input.imeSetComposition', { text: 'yu suan', selectionStart: 7, selectionEnd: 7 });
  await page.clock.runFor(600);
  await expect(found).not.toContainText('没有找到');
  await keyboard.send('Input.insertText', { text: '预算' });
  await page.clock.resume();
  await expect(found.locator('.kx-rl-row')).toHaveText([/预算会/]);
  await page.keyboard.press('Escape');
  await expect(found).toHaveCount(0);
  await expect(page.getByRole('button', { name: '搜索', exact: true })).toBeFocused();
});

test('large text gives long titles a second line, and the list comes back at the row that was read', async ({ page, person }) => {
  const title = '与林晓讨论第三季度预算和招聘计划';
  person.has(...meetings(90, title));
  await person.open();
  const name = page.locator('.kx-rl-t bdi');
  const oneLine = (await name.first().boundingBox())!.height;
  await page.addStyleTag({ content: 'body { font-size: 21px } .kx-rl-t { font-size: 22px }' });
  await expect.poll(async () => (await name.first().boundingBox())!.height).toBeGreaterThan(2 * oneLine);

  const read = row(page, `${title} 70`);
  // Rows on their way into sight take their own heights: it waits until this one stands still.
  await read.tap({ trial: true });
  const before = (await read.boundingBox())!.y;
  await read.tap();
  await expect(minutes(page)).toBeVisible();
  await page.goBack();
  await expect.poll(async () => Math.abs((await read.boundingBox())!.y - before)).toBeLessThan(2);
});
