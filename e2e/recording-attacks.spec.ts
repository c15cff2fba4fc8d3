/*
 * Each test makes a real recording, lets something fail, and then compares what the service has
 * for the person's phone number with what the page still lists or queues. Failures of the service
 * are faults, which last until `times` is used up or `clear` is called; failures of the disk and
 * the database are set up in the page and end with the event "room". `scanLater` has the queue
 * uploaded and returns how many uploads succeeded or failed. Where the page's clock is installed,
 * `runFor` skips the app's waiting times, but not the time that recording takes.
 */
import type { Page, Request } from '@playwright/test';
import { scanLater } from './upload-queue';
import { control, reach, record, rows, waiting } from './recorder';
import { refusal } from './refusal';
import { expect, test } from './site';
import { gate, settle } from './timing';

// Recordings during failures and changes of user: none is lost, uploaded twice, or uploaded to another account.

test.setTimeout(90_000);

/** Runs in the page, before anything else: the databases of recordings can't be opened until the event "room". */
function hangStores(): void {
  for (const name of ['kx_running_recordings', 'kx_offline_queue_v1']) {
    // The order matters: the deletion waits for this open connection, and each later attempt to
    // open the database waits for the deletion. Without the connection, the deletion would be done
    // at once and nothing would hang.
    const holding = indexedDB.open(name, 1);
    // Waits for the connection above to close. Until then, the page can't open the database.
    indexedDB.deleteDatabase(name);
    // `result` can only be read once the database is open, so it is read when the event comes, not
    // here. Closing lets the deletion finish, and then the page's own requests.
    addEventListener('room', () => holding.result.close());
  }
}

/** Runs in the page: the disk is full until the event "room". */
function fillDisk(): void {
  // The originals are kept for the event to put back. Only writing fails; what was stored before
  // can still be read.
  const { put, add } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
    throw new DOMException('disk full', 'QuotaExceededError');
  };
  addEventListener('room', () => Object.assign(IDBObjectStore.prototype, { put, add }));
}

/**
 * The end of the address tells an upload from requests about a single recording, such as
 * `records/a/reprocess`.
 */
const isUpload = (request: Request) => request.method() === 'POST' && request.url().endsWith('/records');

/**
 * The second item names the method of `person` that opens the app, so the tests below run once for
 * each way of recording.
 */
const RECORDERS = [['the page', 'open'], ['the shell', 'openInShell']] as const;

const makeRoom = (page: Page) => page.evaluate(() => dispatchEvent(new Event('room')));

for (const [recorder, open] of RECORDERS) {
  for (const [answer, fault] of Object.entries({
    'a 404 page of a gateway': { status: 404, body: '<html>Not found</html>' },
    'a permission error of the service': { status: 500, body: '{"ok":false,"error":{"code":"INTERNAL","message":"permission denied"}}' },
  })) {
    test(`a recording by ${recorder} whose upload gets ${answer} is queued and uploaded later`, async ({ page, person, site }) => {
      await person[open]();
      await record(page, 2);
      // Without `times`, the fault also meets later attempts, so the scan below fails as well.
      // Only `clear` ends it.
      site.service.faults.add({ path: 'records', method: 'POST', ...fault });
      await control(page, 'done').tap();
      await expect(page.getByText('网络不稳 · 原音已存本机')).toBeVisible();
      // A permission error after the recording can't be about the microphone.
      await expect(page.getByText('还不能使用麦克风')).toHaveCount(0);
      expect(await scanLater(page)).toMatchObject({ failed: 1 });
      // Neither flag may be set: the recording is still waiting for another attempt, not given up.
      expect(await waiting(page)).toMatchObject([{ failed: false, terminal: false }]);
      site.service.faults.clear();
      expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
      expect(site.service.shownRecords(person.phone)).toHaveLength(1);
      // The first message has promised this notification.
      await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
    });
  }
}

for (const [recorder, open] of RECORDERS) {
  test(`an upload by ${recorder} survives an expired token; after signing out during one, the recording isn’t listed`, async ({
    page, person, site,
  }) => {
    await person[open]();
    await record(page, 2);
    // Only the first attempt is refused. The recording arrives if the app gets past the expired
    // token and sends it again.
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, ...refusal(401, 'UNAUTHORIZED', 'token expired') });
    await control(page, 'done').tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length, { timeout: 5000 }).toBe(1);
    await expect.poll(() => waiting(page)).toEqual([]);

    await record(page, 2);
    const line = gate();
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened });
    // Listens before the tap, so that signing out happens only once the upload is on its way.
    const sent = page.waitForRequest(isUpload);
    await control(page, 'done').tap();
    await sent;
    await page.evaluate(() => void window.KestroAuth.logout());
    // The reply comes after the sign-out, when the page no longer has a user to list the recording
    // for.
    line.open();
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
    // Waits for the response to reach the page. Before that, an empty list would prove nothing
    // about how the page handles it.
    await (await sent).response();
    await settle(page);
    await expect(rows(page)).toHaveCount(0);
    expect(await page.evaluate(() => localStorage.getItem('kx_pending_v1'))).toBe('[]');
  });
}

test('signing out during an upload shows the sign-in screen at once, and the recording arrives', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 2);
  const line = gate();
  // `hit` tells when the upload has reached the fault, so the sign-out below takes place during
  // it.
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened }).hit;
  await control(page, 'done').tap();
  await sent;
  await page.locator('[data-proto-go="me"]').tap();
  await page.getByRole('button', { name: /^用户/ }).tap();
  await page.getByRole('button', { name: '退出登录' }).tap();
  await page.getByLabel('请输入手机号').fill('13812345678');
  // The upload is still held back here, so the sign-in screen can't have waited for it.
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  line.open();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await settle(page);
  await page.clock.runFor(5000);
  // A reload or a redraw after the upload would have emptied the field in which the user is
  // already typing.
  await expect(page.getByLabel('请输入手机号')).toHaveValue('13812345678');
});

test('signing out during a recording asks first, for it ends the recording; the bar leads back from any page', async ({ page, person }) => {
  await person.open();
  await record(page, 1);
  const signOut = async (answer: string) => {
    await page.evaluate(() => window.__kxNavigateTo('me'));
    await page.evaluate(() => window.kxOpenEditProfile());
    await page.getByRole('button', { name: '退出登录' }).tap();
    await expect(page.getByRole('dialog', { name: '正在录音，仍要退出登录？' })).toBeVisible();
    // 退出登录 is the name of both the button that asks and the one that confirms. `last` takes the
    // later one in the document.
    await page.getByRole('dialog').getByRole('button', { name: answer }).last().tap();
  };
  await signOut('取消');
  // After 取消 the recording goes on, and its bar has to lead from the profile back to the controls.
  await page.locator('#kxRecSticky').tap();
  await expect(control(page, 'done')).toBeVisible();
  await signOut('退出登录');
  await expect(page.getByLabel('请输入手机号')).toBeVisible();
});

test('a slow upload is not aborted while it makes progress', async ({ page, person, site, context }) => {
  await page.clock.install();
  await page.addInitScript(() => {
    const { send } = XMLHttpRequest.prototype;
    XMLHttpRequest.prototype.send = function (body) {
      // Has to be added before the real `send`: the browser reports upload progress only if
      // someone listens by then.
      this.upload.addEventListener('progress', () => dispatchEvent(new Event('more-sent')));
      send.call(this, body);
    };
  });
  await person.open();
  const network = await context.newCDPSession(page);
  const limitUpload = (uploadThroughput: number) =>
    network.send('Network.emulateNetworkConditions', { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput });
  // 30,000,000 bytes at 500,000 per second take 60 seconds, long enough for the fifteen rounds
  // below.
  await limitUpload(500_000);
  const failed: string[] = [];
  // An aborted request counts as failed too, so even an upload that was aborted and then repeated
  // with success is noticed.
  page.on('requestfailed', (request) => isUpload(request) && failed.push(request.url()));
  const sent = page.waitForRequest(isUpload);
  await page.evaluate(() => void window.__kx_app._uploadAudio(new Blob([new Uint8Array(30_000_000)], { type: 'audio/webm' }), 750));
  await sent;
  // The page's clock advances by half an hour during the upload, which would take a minute of real time.
  for (let minute = 0; minute < 30; minute += 2) {
    // Each jump of two minutes waits for real progress first. So the page never sees a long time
    // without any, only a long upload.
    await page.evaluate(() => new Promise((resolve) => addEventListener('more-sent', resolve, { once: true })));
    await page.clock.runFor('02:00');
  }
  // Proves that the upload was still running after the half hour; otherwise the test would have
  // shown nothing.
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  await limitUpload(-1);
  await expect.poll(() => site.service.shownRecords(person.phone)).toMatchObject([{ duration_sec: 750 }]);
  expect(failed).toEqual([]);
  // The next test uses the same browser context, and may set other conditions.
  await network.detach();
  await expect.poll(() => waiting(page)).toEqual([]);
});

test('a missing permission of the account is shown at once; later, a retry uploads the recording', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  // Lasts until it is cleared, so the recording can't slip through in an automatic attempt before
  // the user taps 重试.
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(403, 'FORBIDDEN', '没有上传权限') });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  await expect(rows(page)).toContainText('没有上传权限 · 原音仍在本机');
  site.service.faults.clear();
  await rows(page).getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a gateway’s size limit is shown and stops only the recording that exceeds it; later, a retry uploads that one too', async ({
  page, person, site,
}) => {
  await person.open();
  await record(page, 2);
  // Only the first upload meets the limit. The second recording gets through while the first one
  // stays in the list.
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, status: 413, body: '<html>Request Entity Too Large</html>' });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  await expect(rows(page)).toContainText('服务器限制了文件大小 · 原音仍在本机');
  await record(page, 2);
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  // The second recording has arrived, so the only row left is that of the first.
  await rows(page).getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
});

test('a recording that the service refuses for good can be exported as a file', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(400, 'TOO_LONG', '单条时长上限 300 分钟') });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  // Waits for the download before the tap that starts it, so the event can't be missed.
  const saving = page.waitForEvent('download');
  await rows(page).getByRole('button', { name: '导出原音' }).tap();
  expect((await saving).suggestedFilename()).toMatch(/^本机录音 \d{4}(-\d\d){5}\.webm$/);
  // No page knows whether the file was saved.
  await expect(page.locator('#kx-toast')).toContainText('请先打开文件确认');
  await expect(rows(page)).toHaveCount(1);
});

test('recordings are uploaded even if the database does not open', async ({ page, person, site }) => {
  await page.clock.install();
  // Has to run before the app's scripts, so that its connection to the databases is the first one.
  await page.addInitScript(hangStores);
  await person.open();
  await record(page, 3);
  await control(page, 'done').tap();
  await expect(async () => {
    // Each round moves the page's clock by two seconds, until the app has stopped waiting for the
    // database and sends the recording without it.
    await page.clock.runFor(2000);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  }).toPass();
  // A little less than the three seconds on the clock, to allow for the recorder's start and end,
  // but enough to notice a lost part.
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(2.5);
  await expect(page.locator('.kx-rl-row')).toHaveCount(1);

  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await control(page, 'done').tap();
  await expect(async () => {
    await page.clock.runFor(2000);
    // The short timeout keeps a round brief, so that the page's clock soon moves on.
    await expect(page.getByText('录音还没有上传')).toBeVisible({ timeout: 200 });
  }).toPass();
  await expect(rows(page)).toContainText('等待上传');
  site.service.faults.clear();
  // The database can open from now on, while the recording has so far been kept without it. The
  // scan must upload it exactly once.
  await makeRoom(page);
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
  await expect(page.getByText('录音还没有上传')).toHaveCount(0);
});

test('a recording that the full disk cannot store stays in the list and is uploaded completely', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  // The disk fills up in the middle: what was recorded before may be stored, while the rest exists
  // only in the page's memory.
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
  // The disk is still full, so the upload has to include the part that could never be stored.
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  // Only about two seconds were recorded before the disk was full, so more than 4.5 means that the
  // rest was sent too.
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(4.5);
  await makeRoom(page);
  await page.clock.install();
  await page.reload();
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  // Long enough for the recovery after the start. If parts of the uploaded recording were left on
  // the disk, it would turn up in the queue again.
  await page.clock.runFor(20_000);
  await settle(page);
  expect(await waiting(page)).toEqual([]);
});

test('a recording is uploaded even if the recorder never reports its end and the captions fail', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 3);
  await page.evaluate(() => {
    // The recorder goes on without ever sending its last data or its `stop` event, so the app
    // can't wait for either without a limit.
    MediaRecorder.prototype.stop = () => undefined;
    window.kxStreamASR.stop = () => Promise.reject(new Error('no last words'));
  });
  await control(page, 'done').tap();
  await page.clock.runFor(5000);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(2.5);
});

test('a recording of a killed page is recovered days later with its own date, even if the database fails at first', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await record(page, 3);
  // Takes effect only with the next load: the recording itself is stored normally, and the
  // database fails from the reload on, which here stands for the end of the page.
  await page.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = () => {
      throw new DOMException('busy', 'UnknownError');
    };
    addEventListener('room', () => (IDBFactory.prototype.open = open));
  });
  await page.reload();
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  // Three days in milliseconds. `fastForward` jumps there and fires a timer at most once, where
  // `runFor` would go through each of its repetitions.
  await page.clock.fastForward(3 * 86_400_000);
  await page.clock.runFor(4000);
  // Up to here each attempt to read the stored recording has failed. A later one has to find it
  // without another reload.
  await makeRoom(page);
  await page.clock.runFor(15_000);
  await expect(rows(page)).toContainText(/等待上传|正在/);
  // 今天 means today: the row must show the day of the recording, not that of its recovery.
  await expect(rows(page)).not.toContainText('今天');
  await scanLater(page);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a recording of a closed tab is recovered by a tab that was already open, even with a full disk', async ({
  page, person, site, context,
}) => {
  await page.clock.install();
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await page.bringToFront();
  await record(page, 3);
  // The other tab's check after its start takes place now: a later one has to find the recording.
  await other.clock.runFor(3000);
  // Replaces the functions in this tab only. The recording tab can still store its sound, which
  // the other one has to recover without writing.
  await other.evaluate(fillDisk);
  // Closes the tab without tapping Done, so nothing has finished the recording.
  await page.close();
  await expect(async () => {
    await other.clock.runFor(5000);
    // The short timeout lets the block repeat soon, each time with five more seconds on the other
    // tab's clock.
    await expect(rows(other)).toContainText('等待上传', { timeout: 200 });
  }).toPass();
  expect(await scanLater(other)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a recording waits for its owner while another tab signs a different user in', async ({ page, person, site, context }) => {
  const signIn = (phone: string) => other.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
  await page.clock.install();
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await page.bringToFront();
  await record(page, 3);
  // Keeps the number but for its first three digits, which gives a second account.
  const next = `139${person.phone.slice(3)}`;
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(next);
  // The page reloads for the next user.
  await expect(async () => {
    // A reload in the middle can make these calls fail. The block then runs again until the page
    // has come to rest.
    await page.clock.runFor(20_000);
    await settle(page);
  }).toPass();
  expect(site.service.shownRecords(next)).toHaveLength(0);
  // The queue must not even show the next user that a recording of someone else is waiting.
  expect(await waiting(other)).toEqual([]);
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(person.phone);
  // Either of the two tabs may upload it.
  await expect.poll(async () => ((await scanLater(other)), site.service.shownRecords(person.phone).length)).toBe(1);
  // Checked again at the end, since a wrong upload could also have happened during the second
  // change of user.
  expect(site.service.shownRecords(next)).toHaveLength(0);
});

test('a recording refused because the session has ended is uploaded after the next sign-in', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(401, 'UNAUTHORIZED', '请先登录') });
  // With the refresh refused as well, the app can't renew the session and has to end it, unlike
  // after the expired token above.
  site.service.faults.add({ path: 'auth/refresh', method: 'POST', status: 401, body: '{}' });
  const restarted = page.waitForEvent('load');
  await control(page, 'done').tap();
  // The page reloads by itself when the session ends. The faults stay until then, so the recording
  // can't arrive too early.
  await restarted;
  site.service.faults.clear();
  await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), person.phone);
  await page.reload();
  // No scan is asked for here: the app has to upload the recording by itself after its start.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});
