import type { Page } from '@playwright/test';
import { scanLater } from './offline-queue';
import { control, reach, record, recover } from './recorder';
import { expect, test } from './site';

// What was said is never lost, sent twice or given to somebody else, whatever fails around it.

test.setTimeout(90_000);

const items = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items);
const rows = (page: Page) => page.locator('.kx-rl-task');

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
      expect(await items(page)).toMatchObject([{ failed: false, terminal: false }]);
      site.service.faults.clear();
      expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
      expect(site.service.shownRecords(person.phone)).toHaveLength(1);
      // As was promised.
      await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
    });
  }
}

for (const open of ['open', 'openInShell'] as const) {
  test(`a sign-in that ends at the moment of the upload holds nothing up; one that the user ends leaves no trace (${open})`, async ({ page, person, site }) => {
    await person[open]();
    await record(page, 2);
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, status: 401, body: '{"ok":false,"error":{"code":"UNAUTHORIZED","message":"token expired"}}' });
    await control(page, 'done').tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length, { timeout: 5000 }).toBe(1);
    expect(await items(page)).toEqual([]);

    await record(page, 2);
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, delayMs: 1500 });
    const sent = page.waitForRequest((request) => request.method() === 'POST' && request.url().endsWith('/records'));
    await control(page, 'done').tap();
    await sent;
    await page.evaluate(() => void window.KestroAuth.logout());
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
    // Until the answer was taken in.
    await page.waitForTimeout(500);
    await expect(rows(page)).toHaveCount(0);
    expect(await page.evaluate(() => localStorage.getItem('kx_pending_v1'))).toBe('[]');
  });
}

test('whoever signs out during an upload is at the sign-in screen at once, and the recording arrives', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, delayMs: 6000 });
  await control(page, 'done').tap();
  await page.locator('[data-proto-go="me"]').tap();
  await page.getByRole('button', { name: /^用户/ }).tap();
  await page.getByRole('button', { name: '退出登录' }).tap();
  await page.getByLabel('请输入手机号').fill('13812345678');
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await page.waitForTimeout(1000);
  await expect(page.getByLabel('请输入手机号')).toHaveValue('13812345678');
});

test('an upload takes as long as the line needs', async ({ page, person, site, context }) => {
  await page.clock.install();
  await person.open();
  const network = await context.newCDPSession(page);
  await network.send('Network.emulateNetworkConditions', { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: 1_000_000 });
  const uploading = page.evaluate(() => window.__kx_app._uploadAudio(new Blob([new Uint8Array(6_000_000)], { type: 'audio/webm' }), 750));
  // Ten minutes of the page's clock while the sound goes out.
  for (let minute = 0; minute < 10; minute++) {
    await page.waitForTimeout(200);
    await page.clock.runFor('01:00');
  }
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  expect(await uploading).toMatchObject({ duration_sec: 750 });
  // The next test has the same line, and may want to cut it.
  await network.detach();
  expect(await items(page)).toEqual([]);
});

test('a right that the account lacks is named at once; with it the recording is sent at a touch', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', status: 403, body: '{"ok":false,"error":{"code":"FORBIDDEN","message":"没有上传权限"}}' });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '知道了' }).tap();
  await expect(rows(page)).toContainText('没有上传权限 · 原音仍在本机');
  site.service.faults.clear();
  await rows(page).getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('what the service will never take can still be had as a file', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', status: 400, body: '{"ok":false,"error":{"code":"TOO_LONG","message":"单条时长上限 300 分钟"}}' });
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
    await expect(page.getByText('录音还没有上传，也没能存到本机')).toBeVisible({ timeout: 200 });
  }).toPass();
  await expect(rows(page)).toContainText('等待上传');
  site.service.faults.clear();
  await makeRoom(page);
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
  await expect(page.getByText('录音还没有上传，也没能存到本机')).toHaveCount(0);
});

test('what a full disk refuses stays in the list and is sent, whole', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  await page.evaluate(fillDisk);
  await reach(page, 5);
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await control(page, 'done').tap();
  await expect(page.getByText('录音还没有上传，也没能存到本机')).toBeVisible();
  await expect(async () => {
    // Right after Done another tap counts as part of a double tap.
    await page.getByRole('button', { name: '关闭' }).tap();
    await expect(page.getByRole('button', { name: '关闭' })).toHaveCount(0, { timeout: 500 });
  }).toPass();
  await expect(rows(page)).toContainText('等待上传 · 还没存到本机');
  site.service.faults.clear();
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  expect(site.service.shownRecords(person.phone)[0]!.duration_sec).toBeGreaterThan(4.5);
  await makeRoom(page);
  await page.clock.install();
  await page.reload();
  await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
  await page.clock.runFor(20_000);
  await page.waitForTimeout(500);
  expect(await items(page)).toEqual([]);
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

test('a killed recording is taken up by a page with a full disk, and by one that was open all the time', async ({ page, person, site, context }) => {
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
  await page.clock.runFor(20_000);
  await page.waitForTimeout(500);
  expect(site.service.shownRecords(next)).toHaveLength(0);
  expect(await items(other)).toEqual([]);
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(person.phone);
  // Either of the two pages may send it.
  await expect.poll(async () => ((await scanLater(other)), site.service.shownRecords(person.phone).length)).toBe(1);
  expect(site.service.shownRecords(next)).toHaveLength(0);
});

test('a recording whose session has ended goes out as soon as its owner is back', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', status: 401, body: '{"ok":false,"error":{"code":"UNAUTHORIZED","message":"请先登录"}}' });
  site.service.faults.add({ path: 'auth/refresh', method: 'POST', status: 401, body: '{}' });
  const restarted = page.waitForEvent('load');
  await control(page, 'done').tap();
  await restarted;
  site.service.faults.clear();
  await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), person.phone);
  await page.reload();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test.describe('the shell', () => {
  test('answers a pause late: the last tap holds', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => (window.localShell.faults.pauseRecording = 'hang'));
    await control(page, 'pause').tap();
    await expect(control(page, 'pause')).toHaveText(/继续/);
    await control(page, 'pause').tap();
    await page.evaluate(() => (window.localShell.faults = {}));
    await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.paused).toBe(false);
  });

  for (const [way, again] of [
    ['the notification', () => window.__recActionHandler('finish')],
    ['the next recording', () => document.querySelector<HTMLElement>('.phone-recbtn')!.click()],
    ['its row, where the shell cannot be asked what it does,', () => {
      delete window.KestroNative!.getRecordingStatus;
      void window.__kxOfflineSummary().then(({ items: [item] }) => window.__kxRetryOffline(item!.id));
    }],
  ] as const) {
    test(`refuses the end: ${way} ends it and sends it`, async ({ page, person, site }) => {
      await person.openInShell();
      await record(page, 2);
      await page.evaluate(() => {
        window.localShell.faults.stopRecording = 'reject';
        const shell = window.KestroNative!;
        const start = shell.startRecording!;
        shell.startRecording = async () => {
          if ((await shell.getRecordingStatus!())!.recording) throw new Error('already recording');
          return start();
        };
      });
      await control(page, 'mark').tap();
      await control(page, 'done').tap();
      await expect(page.getByText('录音还没有结束')).toBeVisible();
      await page.evaluate(() => (window.localShell.faults = { uploadRecording: 'hang' }));
      await page.evaluate(again);
      // Nobody who wants to record waits for an upload.
      if (way === 'the next recording') await expect(control(page, 'done')).toBeVisible();
      await page.evaluate(() => (window.localShell.faults = {}));
      await expect.poll(() => site.service.shownRecords(person.phone).map(({ metadata }) => metadata!.marks!.length)).toEqual([1]);
    });
  }

  test('has lost a recording: the next one is ended once, however often that is asked for', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { stopRecording } = shell;
      shell.stopRecording = async () => {
        await shell.cancelRecording!();
        shell.stopRecording = async () => {
          const info = await stopRecording!();
          await new Promise((resolve) => setTimeout(resolve, 1500));
          return info;
        };
        throw new Error('no file');
      };
    });
    await control(page, 'done').tap();
    await page.getByText('录音还没有结束').waitFor();
    await page.getByRole('button', { name: '关闭' }).tap();
    await record(page, 2);
    await control(page, 'done').tap();
    await page.waitForTimeout(500);
    await page.evaluate(() => window.__recActionHandler('finish'));
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    await expect(page.getByText('录音还没有结束')).toHaveCount(0);
  });

  test('still makes a file of the last recording: the next one begins as soon as it can', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 2);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { startRecording, stopRecording, listRecoverable, recoverRecording } = shell;
      let isBusy = false;
      shell.stopRecording = async () => {
        isBusy = true;
        const info = await stopRecording!();
        await new Promise((resolve) => setTimeout(resolve, 2000));
        isBusy = false;
        return info;
      };
      shell.listRecoverable = async () => {
        const { items } = (await listRecoverable!())!;
        return { items: items!.map((item) => (isBusy ? { ...item, state: 'finalizing' } : item)) };
      };
      shell.recoverRecording = async (id) => {
        performance.mark('made twice');
        return recoverRecording!(id);
      };
      shell.startRecording = async () => {
        if (isBusy) throw new Error('busy');
        performance.mark('started');
        return startRecording!();
      };
    });
    await control(page, 'done').tap();
    await page.waitForTimeout(500);
    // The interrupted ones are looked for until nothing is recorded.
    await recover(page);
    expect(await page.evaluate(() => performance.getEntriesByName('made twice').length)).toBe(0);
    await record(page, 2);
    await control(page, 'done').tap();
    // Whoever signs out before it can begin isn't recorded.
    await page.locator('.phone-recbtn').tap();
    await expect(page.getByText('稍后自动开始')).toBeVisible();
    await page.evaluate(() => void window.KestroAuth.logout());
    await expect.poll(() => page.evaluate(async () => (await window.KestroNative!.listRecoverable!())!.items!.map(({ state }) => state))).toEqual(['ready']);
    expect(await page.evaluate(() => performance.getEntriesByName('started').length)).toBe(1);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });

  test('still saves the last recording: whoever taps again can give up the next one, and is not taken at a mere tap', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { startRecording } = shell;
      shell.startRecording = async () => {
        if (window.localShell.faults.stopRecording) throw new Error('busy');
        return startRecording!();
      };
      window.localShell.faults.stopRecording = 'hang';
    });
    await control(page, 'done').tap();
    const button = page.locator('.phone-recbtn');
    const waits = page.getByText('稍后自动开始');
    await button.tap();
    await expect(waits).toBeVisible();
    await button.tap();
    await page.getByRole('button', { name: '继续等待' }).tap();
    await expect(waits).toBeVisible();
    await expect(button).toHaveAttribute('aria-busy', 'true');
    await button.tap();
    await page.getByRole('button', { name: '不录了' }).tap();
    await expect(waits).toHaveCount(0);
    await button.tap();
    await expect(waits).toBeVisible();
    await button.tap();
    await page.evaluate(() => (window.localShell.faults = {}));
    await page.waitForFunction(() => window.__kx_app.recording);
    // The question isn't closed under the finger.
    await page.getByRole('button', { name: '不录了' }).tap();
    await expect(page.getByText('录音已经开始')).toBeVisible();
  });

  test('records for an ended page: the card about that never ends a recording begun since', async ({ page, person }) => {
    await page.addInitScript(() => addEventListener('DOMContentLoaded', () => (window.AndroidNative!.getCurrentLevel = () => '{"recording":true,"durSec":9}')));
    await person.openInShell();
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await page.evaluate(() => document.querySelector<HTMLElement>('.phone-recbtn')!.click());
    await page.waitForFunction(() => window.__kx_app.recording);
    await page.getByRole('button', { name: '关闭' }).tap();
    expect((await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(true);
  });

  test('refuses to drop a recording, and then to end it: its open microphone is told until it is closed', async ({ page, person }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 1);
    // The look at the start finds the page's own.
    await page.clock.runFor(5000);
    await page.evaluate(() => {
      window.KestroNative!.cancelRecording = () => Promise.reject(new Error('busy'));
      window.localShell.faults.stopRecording = 'reject';
      // Only scripts outside the bundle show this control.
      const cancel = document.querySelector<HTMLElement>('[data-kx-rec-act="done"]')!.cloneNode() as HTMLElement;
      cancel.dataset.kxRecAct = 'cancel';
      document.body.append(cancel);
      cancel.click();
      cancel.remove();
    });
    await page.getByRole('button', { name: '放弃录音' }).tap();
    const card = page.getByText('上次录音未结束');
    const told = () => expect(async () => {
      await page.clock.runFor(5000);
      await expect(card).toBeVisible({ timeout: 500 });
    }).toPass();
    await told();
    // News of something else takes its place.
    await page.evaluate(() => window.kxShowError('network'));
    await page.getByRole('button', { name: '关闭' }).tap();
    for (const fault of ['reject', undefined] as const) {
      await told();
      await page.evaluate((stopRecording) => (window.localShell.faults = { stopRecording }), fault);
      await page.getByRole('button', { name: '关闭' }).tap();
      await expect(card).toHaveCount(0);
    }
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(false);
  });

  test('records for an ended page: whoever closes the card about that finds it unsent, and can send it', async ({ page, person, site }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      // An iPhone's shell hasn't the older object.
      delete window.AndroidNative;
      if (sessionStorage.getItem('left')) return;
      sessionStorage.setItem('left', '1');
      addEventListener('DOMContentLoaded', () => void window.KestroNative!.startRecording!());
    });
    await person.open('/odalen/app/?embed=android');
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await page.waitForTimeout(1500);
    await page.getByRole('button', { name: '关闭' }).tap();
    await expect(rows(page)).toContainText('没有上传 · 原音仍在本机');
    await recover(page);
    await page.reload();
    await recover(page);
    await page.waitForTimeout(500);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await rows(page).getByRole('button', { name: '重试' }).tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('records for an ended page: whoever has ended that in the notification sees it saved, and is asked nothing', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      // Pressed twice, as nothing was to be seen yet.
      window.__recActionPending = ['finish', 'finish'];
      const shell = window.KestroNative!;
      // It makes a file of a long meeting.
      shell.stopRecording = () => {
        shell.stopRecording = () => Promise.reject(new Error('not recording'));
        return new Promise(() => undefined);
      };
      shell.getRecordingStatus = async () => ({ recording: true });
      localStorage.setItem('kx_native_recordings', '{"long":{"clientRef":"long"}}');
      shell.listRecoverable = async () => ({ items: [{ id: 'long', state: 'finalizing' }] });
      window.AndroidNative!.getCurrentLevel = () => '{"recording":true,"durSec":3600}';
    });
    await person.open('/odalen/app/?embed=android');
    await page.waitForFunction(() => '__recActionHandler' in window);
    await page.waitForTimeout(2000);
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    await expect(page.getByText(/上次录音未结束|录音还没有结束/)).toHaveCount(0);
  });

  test('records a long meeting for an ended page: its end may take its time', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.evaluate(async () => {
      const shell = window.KestroNative!;
      const { stopRecording, getRecordingStatus } = shell;
      await shell.startRecording!();
      shell.getRecordingStatus = async () => ({ ...(await getRecordingStatus!()), session: { durationSec: 7200 } });
      shell.stopRecording = async () => {
        const info = await stopRecording!();
        await new Promise((resolve) => setTimeout(resolve, 300_000));
        return info;
      };
    });
    await page.waitForTimeout(1500);
    await page.evaluate(() => window.__recActionHandler('finish'));
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    await page.clock.runFor('04:00');
    await recover(page);
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    await expect(page.getByText('录音还没有结束')).toHaveCount(0);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await page.clock.runFor('01:10');
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('makes a file of a long interrupted recording: neither that one nor the running one is offered to be made again', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      const startedAt = Date.now() - 3_600_000;
      window.KestroNative!.listRecoverable = async () => {
        const { _nativeId: running } = window.__kx_app;
        return { items: [{ id: 'killed', state: 'interrupted', startedAt }, ...(running ? [{ id: running, state: 'recording' as const, startedAt }] : [])] };
      };
      window.KestroNative!.recoverRecording = () => new Promise(() => undefined);
    });
    await person.open('/odalen/app/?embed=android');
    await expect(rows(page)).toContainText('上传中 · 原音已存本机');
    await record(page, 1);
    await page.evaluate(() => window.__kx_app._switchTo('rec'));
    await page.waitForTimeout(500);
    await expect(rows(page)).toHaveCount(1);
    await expect(rows(page).getByRole('button')).toHaveCount(0);
  });

  for (const way of ['stopped', 'still running'] as const) {
    test(`saves the recording of somebody who has signed out, ${way} by then: the next user has no row of it`, async ({ page, person }) => {
      await person.openInShell();
      await record(page, 2);
      await page.evaluate(() => (window.localShell.faults.stopRecording = 'hang'));
      if (way === 'stopped') await control(page, 'done').tap();
      await page.evaluate(() => window.KestroAuth.logout());
      await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), `139${person.phone.slice(3)}`);
      await page.evaluate(() => window.__kx_app.loadList());
      await expect(page.getByText('还没有录音')).toBeVisible();
      await expect(rows(page)).toHaveCount(0);
    });
  }

  test('lists a recording without its id: only the others are sent', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      const shell = window.KestroNative!;
      const ready = { state: 'ready' as const, durationSec: 30, sizeBytes: 90_000 };
      shell.listRecoverable = async () => ({ items: [null as never, ready as typeof ready & { id: string }, { id: 'known', ...ready }] });
      shell.uploadRecording = async () => ({ ok: false, status: 0, body: '' });
    });
    await person.open('/odalen/app/?embed=android');
    await recover(page);
    await expect.poll(async () => (await items(page)).map(({ nativeId }) => nativeId)).toContain('known');
    expect(await items(page)).toHaveLength(1);
  });

  test('heard nothing: the recording has its row at once', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 2);
    await page.evaluate(() => {
      const stop = window.KestroNative!.stopRecording!;
      window.KestroNative!.stopRecording = async () => {
        await new Promise((resolve) => setTimeout(resolve, 1000));
        return { ...(await stop()), isSilent: true };
      };
    });
    await control(page, 'done').tap();
    await expect(page.getByText('暂时没有听清')).toBeVisible();
    await expect(rows(page)).toHaveCount(1);
  });

  test('never answers: a start is given up, an upload is sent again, the list is there', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await page.evaluate(() => (window.localShell.faults.startRecording = 'hang'));
    await page.locator('.phone-recbtn').tap();
    await page.clock.runFor('00:31');
    await expect(page.getByText('还不能开始录音')).toBeVisible();
    await page.getByRole('button', { name: '关闭' }).tap();
    // The answer that nobody waits for any more starts nothing.
    await page.evaluate(() => (window.localShell.faults = {}));
    await page.clock.runFor(1000);
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(false);

    await record(page, 2);
    await page.evaluate(() => {
      window.localShell.faults.uploadRecording = 'hang';
      window.KestroNative!.listRecoverable = () => new Promise(() => undefined);
    });
    await control(page, 'done').tap();
    // The page needs its own time between the steps, more of it on a busy machine.
    await expect(async () => {
      await page.clock.runFor('01:00');
      await expect(rows(page)).toContainText('等待上传', { timeout: 500 });
    }).toPass();
    await page.evaluate(() => (window.localShell.faults = {}));
    await expect(async () => {
      await page.clock.runFor('01:00');
      expect(await items(page)).toEqual([]);
    }).toPass();
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });

  test('still records for an ended page: the interrupted ones wait only until that has ended', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 2);
    await page.reload();
    await page.evaluate(() => void window.KestroNative!.startRecording!());
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.clock.runFor(20_000);
    await page.waitForTimeout(500);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await page.evaluate(() => void window.KestroNative!.cancelRecording!());
    await expect(async () => {
      await page.clock.runFor(5000);
      expect(site.service.shownRecords(person.phone)).toHaveLength(1);
    }).toPass();
  });

  test('still makes a file of what an ended page had stopped: it is sent once it is there', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 2);
    await page.addInitScript(() => {
      const shell = window.KestroNative!;
      const { listRecoverable, recoverRecording } = shell;
      let isBusy = true;
      addEventListener('saved', () => (isBusy = false));
      shell.listRecoverable = async () => ({ items: (await listRecoverable!())!.items!.map((item) => ({ ...item, state: isBusy ? 'finalizing' : 'ready', peakAbs: 9000 })) });
      shell.recoverRecording = (id) => (isBusy ? Promise.reject(new Error('busy')) : recoverRecording!(id));
    });
    await page.reload();
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.clock.runFor('00:40');
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await page.evaluate(() => dispatchEvent(new Event('saved')));
    await page.clock.runFor('00:15');
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('keeps a killed recording for its owner', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 2);
    const next = `139${person.phone.slice(3)}`;
    const signIn = (phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
    // Killed, and somebody else signs in before anything was taken up.
    await page.addInitScript(() => (window.KestroNative!.listRecoverable = ((list) => async () => (localStorage.getItem('quiet') ? undefined : list()))(window.KestroNative!.listRecoverable!)));
    await page.evaluate(() => localStorage.setItem('quiet', '1'));
    await page.reload();
    await signIn(next);
    await page.evaluate(() => localStorage.removeItem('quiet'));
    await recover(page);
    await page.waitForTimeout(1000);
    expect(site.service.shownRecords(next)).toHaveLength(0);
    await expect(rows(page)).toHaveCount(0);
    await signIn(person.phone);
    await recover(page);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });
});
