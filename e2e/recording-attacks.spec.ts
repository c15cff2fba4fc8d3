import type { Page, Request } from '@playwright/test';
import { scanLater } from './upload-queue';
import { control, reach, record, rows, waiting } from './recorder';
import { refusal } from './refusal';
import { expect, test } from './site';
import { frames, gate, settle } from './timing';

// What was said is never lost, sent twice or given to somebody else, whatever fails around it.

test.setTimeout(90_000);

/** Runs in the page, before anything else: the stores of recordings open only once "room" is heard. */
function hangStores(): void {
  for (const name of ['kx_running_recordings', 'kx_offline_queue_v1']) {
    const holding = indexedDB.open(name, 1);
    // Waits for the connection above, and everybody else's opening for this.
    indexedDB.deleteDatabase(name);
    addEventListener('room', () => holding.result.close());
  }
}

/** Runs in the page: the disk is full until "room" is heard. */
function fillDisk(): void {
  const { put, add } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
    throw new DOMException('disk full', 'QuotaExceededError');
  };
  addEventListener('room', () => Object.assign(IDBObjectStore.prototype, { put, add }));
}

const isUpload = (request: Request) => request.method() === 'POST' && request.url().endsWith('/records');

const makeRoom = (page: Page) => page.evaluate(() => dispatchEvent(new Event('room')));

for (const open of ['open', 'openInShell'] as const) {
  for (const [name, fault] of Object.entries({
    'a page of a gateway': { status: 404, body: '<html>Not found</html>' },
    'a permission that the service misses': { status: 500, body: '{"ok":false,"error":{"code":"INTERNAL","message":"permission denied"}}' },
  })) {
    test(`${name} stops no recording (${open})`, async ({ page, person, site }) => {
      await person[open]();
      await record(page, 2);
      site.service.faults.add({ path: 'records', method: 'POST', ...fault });
      await control(page, 'done').tap();
      await expect(page.getByText('网络不稳 · 原音已存本机')).toBeVisible();
      await expect(page.getByText('还不能使用麦克风')).toHaveCount(0);
      expect(await scanLater(page)).toMatchObject({ failed: 1 });
      expect(await waiting(page)).toMatchObject([{ failed: false, terminal: false }]);
      site.service.faults.clear();
      expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
      expect(site.service.shownRecords(person.phone)).toHaveLength(1);
      // As was promised.
      await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
    });
  }
}

for (const open of ['open', 'openInShell'] as const) {
  test(`a sign-in that ends at the moment of the upload holds nothing up; one that the user ends leaves no trace (${open})`, async ({
    page, person, site,
  }) => {
    await person[open]();
    await record(page, 2);
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, ...refusal(401, 'UNAUTHORIZED', 'token expired') });
    await control(page, 'done').tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length, { timeout: 5000 }).toBe(1);
    expect(await waiting(page)).toEqual([]);

    await record(page, 2);
    const line = gate();
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened });
    const sent = page.waitForRequest(isUpload);
    await control(page, 'done').tap();
    await sent;
    await page.evaluate(() => void window.KestroAuth.logout());
    line.open();
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
    await (await sent).response();
    await settle(page);
    await expect(rows(page)).toHaveCount(0);
    expect(await page.evaluate(() => localStorage.getItem('kx_pending_v1'))).toBe('[]');
  });
}

test('whoever signs out during an upload is at the sign-in screen at once, and the recording arrives', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 2);
  const line = gate();
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened });
  await control(page, 'done').tap();
  await page.locator('[data-proto-go="me"]').tap();
  await page.getByRole('button', { name: /^用户/ }).tap();
  await page.getByRole('button', { name: '退出登录' }).tap();
  await page.getByLabel('请输入手机号').fill('13812345678');
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  line.open();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await settle(page);
  await page.clock.runFor(5000);
  await expect(page.getByLabel('请输入手机号')).toHaveValue('13812345678');
});

test('an upload takes as long as the line needs', async ({ page, person, site, context }) => {
  await page.clock.install();
  await person.open();
  const network = await context.newCDPSession(page);
  await network.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: 0,
    downloadThroughput: -1,
    uploadThroughput: 1_000_000,
  });
  const sent = page.waitForRequest(isUpload);
  const uploading = page.evaluate(() => window.__kx_app._uploadAudio(new Blob([new Uint8Array(6_000_000)], { type: 'audio/webm' }), 750));
  await sent;
  // Ten minutes of the page's clock while the sound goes out.
  for (let minute = 0; minute < 10; minute++) {
    // Some more of it.
    await frames(page, 6);
    await page.clock.runFor('01:00');
  }
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  expect(await uploading).toMatchObject({ duration_sec: 750 });
  // The next test has the same line, and may want to cut it.
  await network.detach();
  expect(await waiting(page)).toEqual([]);
});

test('a right that the account lacks is named at once; with it the recording is sent at a touch', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(403, 'FORBIDDEN', '没有上传权限') });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  await expect(rows(page)).toContainText('没有上传权限 · 原音仍在本机');
  site.service.faults.clear();
  await rows(page).getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a gateway that lets nothing so large through stops that recording alone, and says why; once it does, a touch sends it', async ({
  page, person, site,
}) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, status: 413, body: '<html>Request Entity Too Large</html>' });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  await expect(rows(page)).toContainText('服务器限制了文件大小 · 原音仍在本机');
  await record(page, 2);
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await rows(page).getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
});

test('what the service will never take can still be had as a file', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(400, 'TOO_LONG', '单条时长上限 300 分钟') });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  const saving = page.waitForEvent('download');
  await rows(page).getByRole('button', { name: '导出原音' }).tap();
  expect((await saving).suggestedFilename()).toMatch(/^本机录音 [\d-]+\.webm$/);
  await expect(rows(page)).toHaveCount(1);
});

test('a store that does not answer keeps nothing from being sent', async ({ page, person, site }) => {
  await page.clock.install();
  await page.addInitScript(hangStores);
  await person.open();
  await record(page, 3);
  await control(page, 'done').tap();
  await expect(async () => {
    await page.clock.runFor(2000);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  }).toPass();
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(2.5);
  await expect(page.locator('.kx-rl-row')).toHaveCount(1);

  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await control(page, 'done').tap();
  await expect(async () => {
    await page.clock.runFor(2000);
    await expect(page.getByText('录音还没有上传')).toBeVisible({ timeout: 200 });
  }).toPass();
  await expect(rows(page)).toContainText('等待上传');
  site.service.faults.clear();
  await makeRoom(page);
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
  await expect(page.getByText('录音还没有上传')).toHaveCount(0);
});

test('what a full disk refuses stays in the list and is sent, whole', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  await page.evaluate(fillDisk);
  await reach(page, 5);
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await control(page, 'done').tap();
  await expect(page.getByText('录音还没有上传')).toBeVisible();
  await expect(async () => {
    // Right after Done another tap counts as part of a double tap.
    await page.getByRole('button', { name: '关闭' }).tap();
    await expect(page.getByRole('button', { name: '关闭' })).toHaveCount(0, { timeout: 500 });
  }).toPass();
  await expect(rows(page)).toContainText(/等待上传 · 00:0\d 之后还没存到本机/);
  site.service.faults.clear();
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(4.5);
  await makeRoom(page);
  await page.clock.install();
  await page.reload();
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  await page.clock.runFor(20_000);
  await settle(page);
  expect(await waiting(page)).toEqual([]);
});

test('neither a recorder nor captions that never end keep a recording from being sent', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 3);
  await page.evaluate(() => {
    MediaRecorder.prototype.stop = () => undefined;
    window.kxStreamASR.stop = () => Promise.reject(new Error('no last words'));
  });
  await control(page, 'done').tap();
  await page.clock.runFor(5000);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(2.5);
});

test('a killed recording is taken up though the disk does not answer at first', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 3);
  await page.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = () => {
      throw new DOMException('busy', 'UnknownError');
    };
    addEventListener('room', () => (IDBFactory.prototype.open = open));
  });
  await page.reload();
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  await page.clock.runFor(4000);
  await makeRoom(page);
  await page.clock.runFor(15_000);
  await expect(rows(page)).toContainText(/等待上传|正在/);
  await scanLater(page);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a killed recording is taken up by a page with a full disk, and by one that was open all the time', async ({
  page, person, site, context,
}) => {
  await page.clock.install();
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await page.bringToFront();
  await record(page, 3);
  // Its own first look has long passed.
  await other.clock.runFor(3000);
  await other.evaluate(fillDisk);
  await page.close();
  await expect(async () => {
    await other.clock.runFor(5000);
    await expect(rows(other)).toContainText('等待上传', { timeout: 200 });
  }).toPass();
  expect(await scanLater(other)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a recording waits for its owner when another tab signs somebody else in', async ({ page, person, site, context }) => {
  const signIn = (phone: string) => other.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
  await page.clock.install();
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await page.bringToFront();
  await record(page, 3);
  const next = `139${person.phone.slice(3)}`;
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(next);
  // The page starts anew for the next user.
  await expect(async () => {
    await page.clock.runFor(20_000);
    await settle(page);
  }).toPass();
  expect(site.service.shownRecords(next)).toHaveLength(0);
  expect(await waiting(other)).toEqual([]);
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(person.phone);
  // Either of the two pages may send it.
  await expect.poll(async () => ((await scanLater(other)), site.service.shownRecords(person.phone).length)).toBe(1);
  expect(site.service.shownRecords(next)).toHaveLength(0);
});

test('a recording whose session has ended goes out as soon as its owner is back', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(401, 'UNAUTHORIZED', '请先登录') });
  site.service.faults.add({ path: 'auth/refresh', method: 'POST', status: 401, body: '{}' });
  const restarted = page.waitForEvent('load');
  await control(page, 'done').tap();
  await restarted;
  site.service.faults.clear();
  await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), person.phone);
  await page.reload();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});
