/*
 * Puts file imports through broken connections, refusals, restarts, lost storage and changes of
 * user, and checks that each file ends as one recording of the person who chose it. A test chooses
 * files through the page's import object, confirms them in the sheet, and then compares the states
 * of the page's tasks with the recordings in the local service. Faults stop an upload at a known
 * moment; most are added before the confirmation, since the upload may start at once. The task
 * list is kept in session storage and the copies of the files in IndexedDB, so many tests damage
 * one of the two and reload. The last group repeats such cases with the shell, which keeps its own
 * list of imports and uploads them itself.
 */
import { rmSync, writeFileSync } from 'node:fs';
import type { BrowserContext, Page, Request } from '@playwright/test';
import { silence } from '../local/service/silence';
import { loseStorage } from './lose-storage';
import { scanLater } from './upload-queue';
import { refusal } from './refusal';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { gate, settle } from './timing';

// Imports during failures and changes of user: each file becomes one recording, in the account of the user who chose it.

test.setTimeout(90_000);

const file = (name: string, seconds = 3) => ({ name, mimeType: 'audio/wav', buffer: silence(seconds) });
/**
 * Only the request that creates a recording ends in /records; requests about an existing one have
 * its id after that.
 */
const isUpload = (request: Request) => request.method() === 'POST' && request.url().endsWith('/records');
const sheet = (page: Page) => page.getByRole('dialog', { name: '导入录音' });
/**
 * Gives each task as its name and state, such as 一.wav done, in the order of the page's list. One
 * comparison thus covers the number, order and state of the tasks.
 */
const states = (page: Page) => page.evaluate(() => window.__kxImport.tasks().map(({ name, userState }) => `${name} ${userState}`));
const signIn = (page: Page, phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);

async function choose(page: Page, ...files: ReturnType<typeof file>[]): Promise<void> {
  // The wait for the file chooser has to begin before the page opens it. Choosing only brings up
  // the sheet: nothing is imported until send confirms it.
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => window.__kxImport.pick('home'));
  await (await chooser).setFiles(files);
}

async function send(page: Page): Promise<void> {
  // The pattern allows a single digit, so at most nine files can be confirmed through this helper.
  await sheet(page).getByRole('button', { name: /导入 \d 个文件/ }).tap();
}

test('imports wait for their owner while another tab signs a different user in', async ({ page, person, site, context }) => {
  await page.clock.install();
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await page.bringToFront();
  const line = gate();
  // The first upload is held until the gate opens, and its connection is then cut. The hit promise
  // tells when the request has arrived, so the change of user surely falls into the middle of an
  // upload.
  const sent = site.service.faults.add({ path: 'records', method: 'POST', until: line.opened, drop: 'request', times: 1 }).hit;
  await choose(page, file('一.wav'), file('二.wav'));
  await send(page);
  await sent;
  // Differs from the person's number in the first three digits only.
  const next = `139${person.phone.slice(3)}`;
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(other, next);
  line.open();
  // The page reloads for the next user.
  await expect(async () => {
    // Each attempt moves the clock by 20 seconds, which gives waiting retries a chance to start
    // under the wrong user. The list must be empty all the same.
    await page.clock.runFor(20_000);
    await settle(page);
    expect(await states(page)).toEqual([]);
  }).toPass();
  // An empty list isn't enough: a file could have been sent without being shown. So the account of
  // the second user is checked as well, here and after the owner's files have arrived.
  expect(site.service.shownRecords(next)).toHaveLength(0);
  await other.evaluate(() => window.KestroAuth.logout());
  await signIn(other, person.phone);
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ title }) => title), { timeout: 20_000 })
    .toEqual(['一.wav', '二.wav']);
  expect(site.service.shownRecords(next)).toHaveLength(0);
});

test('imports interrupted by the end of the session continue after the next sign-in', async ({ page, person, site }) => {
  await person.open();
  await choose(page, file('一.wav'), file('二.wav'));
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(401, 'UNAUTHORIZED', '请先登录') });
  // The renewal of the token is refused too. With only the uploads refused, the page could renew
  // its session and carry on, and the session wouldn't end.
  site.service.faults.add({ path: 'auth/refresh', method: 'POST', status: 401, body: '{}' });
  // The end of the session reloads the page. The wait is set up first, since this may happen soon
  // after the confirmation.
  const restarted = page.waitForEvent('load');
  await send(page);
  await restarted;
  site.service.faults.clear();
  await signIn(page, person.phone);
  await page.reload();
  await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done']);
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
});

/** Keeps the database of the imported files busy: other writes have to wait. */
const keepDiskBusy = (page: Page, ms: number) => page.evaluate((length) => new Promise<void>((begun) => {
  const opening = indexedDB.open('kx_import_files');
  // On a slow machine, the app hasn't created the database yet.
  opening.onupgradeneeded = () => opening.result.createObjectStore('files', { keyPath: 'tid' });
  opening.onsuccess = () => {
    // A transaction that may write locks the store, and other writing transactions on it queue up
    // until this one ends.
    const files = opening.result.transaction('files', 'readwrite').objectStore('files');
    const end = Date.now() + length;
    const again = () => {
      // A transaction ends by itself when no request is left in it. Each answer therefore places
      // the next request until the time is over. No entry named none is needed: the request
      // succeeds without a result.
      if (Date.now() < end) files.get('none').onsuccess = again;
    };
    again();
    // Reports that the lock is held, not that it has been released. The caller can go on at once
    // and act while the disk is busy.
    begun();
  };
}), ms);

const signOut = async (page: Page) => {
  await page.evaluate(() => window.kxOpenEditProfile());
  await page.getByRole('button', { name: '退出登录' }).tap();
};

const signInAgain = async (page: Page, phone: string) => {
  await page.getByLabel('我已阅读并同意').check();
  await page.getByLabel('请输入手机号').fill(phone);
  await page.getByLabel('短信验证码').fill('123456');
  await page.getByRole('button', { name: '继续', exact: true }).tap();
};

/**
 * From now on, each attempt to store something in IndexedDB throws in this page. A reload brings
 * the browser's own function back.
 */
const fullDisk = (page: Page) => page.evaluate(() => {
  IDBObjectStore.prototype.put = () => {
    throw new DOMException('disk full', 'QuotaExceededError');
  };
});

for (const [situation, hinder] of [
  ['while they are being copied', (page: Page) => keepDiskBusy(page, 3000)],
  ['with a full disk', fullDisk],
] as const) {
  test(`files confirmed right before signing out, ${situation}, are uploaded after the next sign-in`, async ({
    page, person, site,
  }) => {
    await person.open();
    // signOut calls this function right after the confirmation, when there is no time left to wait
    // for it.
    await page.waitForFunction(() => 'kxOpenEditProfile' in window);
    await choose(page, file('一.wav'), file('二.wav'));
    // Comes after the choice and before the confirmation, so that the copying triggered by the
    // confirmation is what gets hindered.
    await hinder(page);
    // Keeps the first upload from finishing before the sign-out. Otherwise the files could arrive
    // without having to survive it.
    site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 });
    await send(page);
    await signOut(page);
    site.service.faults.clear();
    await signInAgain(page, person.phone);
    // Both files must arrive once and in the order in which they were chosen.
    await expect
      .poll(() => site.service.shownRecords(person.phone).map(({ title }) => title), { timeout: 20_000 })
      .toEqual(['一.wav', '二.wav']);
  });
}

test('an import whose file cannot be read from the disk at the start is uploaded later', async ({ page, person, site }) => {
  await page.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    // Runs at each load. At the first one no tasks are stored, and the database opens normally.
    // After the reload the tasks are there, so opening it fails until the online event.
    let isReady = sessionStorage.getItem('kx_import_tasks_v1') === null;
    addEventListener('online', () => (isReady = true));
    IDBFactory.prototype.open = function (name, version) {
      // Only the database of the imported files is affected; others open as usual.
      if (name !== 'kx_import_files' || isReady) return open.call(this, name, version);
      throw new DOMException('Connection to Indexed Database server lost', 'UnknownError');
    };
  });
  await person.open();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 }).hit;
  await choose(page, file('一.wav'));
  await send(page);
  await sent;
  await page.reload();
  await expect.poll(() => states(page)).toEqual(['一.wav failed']);
  // The event does two things: it makes the database available again through the listener above,
  // and it prompts the app to try the failed import again.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
});

test('files are uploaded even if the page ends right after their confirmation', async ({ page, person }) => {
  await person.open();
  await choose(page, file('一.wav'), file('二.wav'), file('三.wav'));
  // The first page uploads nothing.
  await page.evaluate(() => void (XMLHttpRequest.prototype.send = () => undefined));
  await send(page);
  // The reload also discards the disabled send, so the second page uploads for real. It can only
  // know the files from what the first one stored between the confirmation and this moment.
  await page.reload();
  await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done', '三.wav done']);
});

test('files that a user has chosen, but not confirmed, are not offered to the next user', async ({ page, person }) => {
  await person.open();
  await choose(page, file('私人.wav'));
  await expect(sheet(page)).toBeVisible();
  // The promise of logout isn't handed back, so the call doesn't wait for the sign-out to finish.
  await page.evaluate(() => void window.KestroAuth.logout());
  await expect(sheet(page)).toBeHidden();
  await choose(page, file('别的.wav'));
  // The count is what matters: with the file of the first user left over, the sheet would speak of
  // two.
  await expect(sheet(page)).toContainText('1 个文件 · 确认后导入');
});

test('an import that fails with status 502 is retried automatically, at growing intervals', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  // HTML with status 502 is what a gateway sends when the service behind it is down. The fault has
  // no limit, so each retry fails until the faults are cleared.
  site.service.faults.add({ path: 'records', method: 'POST', status: 502, body: '<html>' });
  const uploads: Request[] = [];
  page.on('request', (request) => isUpload(request) && uploads.push(request));
  await choose(page, file('一.wav'));
  await send(page);
  await expect.poll(() => states(page)).toEqual(['一.wav failed']);
  // The retries continue after a reload, once the page has started to look for due imports.
  await page.reload();
  await page.waitForFunction(() => 'version' in window.__kxImport);
  await settle(page);
  // Seven minutes pass one at a time. In one large step, the pauses that begin only with an answer
  // would not be counted from the right moment.
  for (let minute = 1; minute <= 7; minute++) {
    await page.clock.runFor('01:00');
    // The next pause begins with the service's answer: it must come before the clock moves on.
    await settle(page);
    await expect.poll(() => states(page)).toEqual(['一.wav failed']);
  }
  // The first upload and three retries make four. Retrying every minute would have given about
  // twice as many, so the pauses must have grown.
  await expect.poll(() => uploads.length).toBe(4);
  site.service.faults.clear();
  // Five minutes are enough for the next retry to fall due, however the last pause lies in
  // relation to the clearing of the faults.
  await page.clock.runFor('05:00');
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('no file is uploaded while the service refuses all requests as too many; it arrives afterwards, even if a connection breaks', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  await page.waitForFunction(() => 'version' in window.__kxImport);
  // The star covers all paths, so the page learns about the limit from its other requests as well.
  site.service.faults.add({ path: '*', ...refusal(429, 'QUOTA_RATE_LIMITED', 'exceeded 200 req/min') });
  let uploads = 0;
  page.on('request', (request) => isUpload(request) && uploads++);
  await choose(page, file('一.wav'));
  await send(page);
  // Twenty steps of two and a half minutes make 50 minutes, in which the file must not be sent
  // even once.
  for (let step = 0; step < 20; step++) {
    await page.clock.runFor('02:30');
    await settle(page);
  }
  expect(uploads).toBe(0);
  site.service.faults.clear();
  // The general refusal ends, but now the connection breaks during each upload. This holds until
  // an attempt has been seen.
  site.service.faults.add({ path: 'records', method: 'POST', drop: 'request', delayMs: 60 });
  // Moves the clock by a minute before each check and repeats both until the check passes. The
  // test thus doesn't depend on the exact length of a pause.
  const passUntil = (check: () => unknown) => expect(async () => {
    await page.clock.runFor('01:00');
    await check();
  }).toPass();
  await passUntil(() => expect(uploads).toBeGreaterThan(0));
  await settle(page);
  site.service.faults.clear();
  await passUntil(async () => expect(await states(page)).toEqual(['一.wav done']));
});

test('an import whose upload breaks each time is given up, however often the network returns', async ({ page, person, site }) => {
  await person.open();
  await page.waitForFunction(() => 'version' in window.__kxImport);
  site.service.faults.add({ path: 'records', method: 'POST', drop: 'request', delayMs: 60 });
  await choose(page, file('一.wav'));
  await send(page);
  // The state is read once right after the event, without polling. As long as the event still
  // starts another upload, the import isn't expected to read as failed; it passes when the app has
  // stopped trying.
  await expect(async () => {
    await page.evaluate(() => dispatchEvent(new Event('online')));
    expect(await states(page)).toEqual(['一.wav failed']);
  }).toPass({ timeout: 30_000 });
});

test('an import arrives, though the phone has cut off nine uploads while its user was in other apps', async ({ page, person, site }) => {
  const { faults } = site.service;
  // Replaces the fault of the previous round by a new one with its own gate. The caller learns
  // through begun that the next upload has arrived, and breaks its connection with cut.
  const holdNext = () => {
    const line = gate();
    faults.clear();
    return { begun: faults.add({ path: 'records', method: 'POST', until: line.opened, drop: 'request' }).hit, cut: line.open };
  };
  await person.open();
  await page.waitForFunction(() => 'version' in window.__kxImport);
  let upload = holdNext();
  await choose(page, file('一.wav'));
  await send(page);
  for (let count = 1; count <= 9; count++) {
    await upload.begun;
    // The page is hidden before the connection breaks, as when the user has switched to another
    // app. The failure then isn't to count like one in a visible page.
    await setHidden(page, true);
    const failed = page.waitForEvent('requestfailed', isUpload);
    upload.cut();
    await failed;
    await settle(page);
    // The next fault has to be ready before the page becomes visible again, because that may start
    // the next upload immediately. After the ninth cut there is none, so the tenth upload goes
    // through.
    if (count < 9) upload = holdNext();
    else faults.clear();
    await setHidden(page, false);
  }
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
});

test('an import whose tab is closed during the upload is continued by another open tab', async ({ page, person, site, context }) => {
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  // The second tab has to be running before the import begins, for it is the one that will take
  // over.
  await expect(other.getByText('还没有录音')).toBeVisible();
  await page.bringToFront();
  // The delay of a minute guarantees that the upload is unfinished when its tab is closed.
  const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 }).hit;
  await choose(page, file('一.wav'));
  await send(page);
  await sent;
  await page.close();
  await expect.poll(async () => {
    // Sent again with each poll, since a single event could come before the other tab is able to
    // take the import over.
    await other.evaluate(() => dispatchEvent(new Event('online')));
    return states(other);
  }).toEqual(['一.wav done']);
});

test('an import that a gateway answers with its 404 page can be retried, even without Web Locks', async ({ page, person, site }) => {
  await page.addInitScript(() => Object.defineProperty(navigator, 'locks', { value: undefined }));
  await person.open();
  // The page of a gateway says nothing about the import itself, so this 404 must not be taken as
  // the service's final answer. It is given only once, which lets the retry succeed.
  site.service.faults.add({ path: 'records', method: 'POST', status: 404, body: '<html>', times: 1 });
  await choose(page, file('一.wav'));
  await send(page);
  await expect.poll(() => states(page)).toEqual(['一.wav failed']);
  await page.reload();
  // The task must have survived the reload, because its id is taken from the new page's list.
  await page.evaluate(() => window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'retry'));
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
});

test('an import whose page is killed right after the upload is shown as done', async ({ page, person, site }) => {
  await page.addInitScript(() => {
    const stores = [[sessionStorage, 'kx_import_tasks_v1'], [localStorage, 'kx_pending_v1']] as const;
    const killed = JSON.parse(sessionStorage.getItem('killed') ?? 'null') as string[] | null;
    // After the restart, both storages get back what they held at the moment of the kill.
    // Returning here also leaves the database functions alone, so the page isn't reloaded a second
    // time.
    if (killed) return stores.forEach(([storage, name], index) => storage.setItem(name, killed[index]!));
    const remove = IDBObjectStore.prototype.delete;
    IDBObjectStore.prototype.delete = function (key) {
      const request = remove.call(this, key);
      // This listener is attached before the app receives the request, so it runs ahead of the
      // app's own handler. The snapshot therefore shows the storages as they were before the app
      // reacted to the deletion.
      request.addEventListener('success', () => {
        sessionStorage.setItem('killed', JSON.stringify(stores.map(([storage, name]) => storage.getItem(name) ?? '[]')));
        // Waits for the transaction to complete: a reload before that would abort it and bring the
        // deleted copy back.
        this.transaction.addEventListener('complete', () => location.reload());
      });
      return request;
    };
  });
  await person.open();
  await choose(page, file('一.wav'));
  const restarted = page.waitForEvent('load');
  await send(page);
  await restarted;
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
  // The app may not upload the file again just because the list from before the kill still has it
  // as unfinished.
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('files whose copying to the disk was cut off by the end of the app can be chosen again', async ({ page, person, site }) => {
  await page.addInitScript(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (value: { file?: File }) {
      // Only entries that contain a file are rejected. Entries without one are written, so the
      // database knows of the import but lacks its content.
      if (value.file) throw new DOMException('disk full', 'QuotaExceededError');
      return put.call(this, value);
    };
    // Session storage outlives a reload but not the end of an app. Removing the list here makes
    // the reload count as such an end.
    addEventListener('pagehide', () => sessionStorage.removeItem('kx_import_tasks_v1'));
  });
  await person.open();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 }).hit;
  await choose(page, file('一.wav'), file('二.wav'));
  await send(page);
  await sent;
  await page.reload();
  // Sorted, because the order in which the tasks are found again doesn't matter here.
  await expect.poll(async () => (await states(page)).sort()).toEqual(['一.wav failed', '二.wav failed']);
  // Without a list and without copies, the app can't continue by itself. It has to offer a new
  // choice for both files.
  await expect(page.getByRole('button', { name: '重新选择' })).toHaveCount(2);
});

test('a file imported after the system has deleted the database survives a reload', async ({ page, person, site }) => {
  await person.open();
  await choose(page, file('一.wav'));
  await send(page);
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
  const system = await page.context().newCDPSession(page);
  // Happens while the page is open, so the app is left with a connection to a database that no
  // longer exists. It has to open a new one for the next file.
  await system.send('Storage.clearDataForOrigin', { origin: site.origin, storageTypes: 'indexeddb' });
  const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 }).hit;
  await choose(page, file('二.wav'));
  await send(page);
  // The upload is under way but can't finish before the reload. The second file can therefore only
  // be completed from the copy in the newly created database.
  await sent;
  await page.reload();
  await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done']);
});

test('neither a duplicated tab nor one restored later uploads an import again or shows it as failed', async ({
  page, person, site, context,
}) => {
  await person.open();
  const line = gate();
  site.service.faults.add({ path: 'records', method: 'POST', until: line.opened });
  const uploads: Request[] = [];
  // Listens on the whole context, because the uploads of all tabs have to be counted together.
  context.on('request', (request) => isUpload(request) && uploads.push(request));
  await choose(page, file('一.wav'));
  await send(page);
  await expect.poll(() => uploads.length).toBe(1);
  // Keeps the list as it was during the upload. The restored tab below starts with it, although
  // the import is done by then.
  const rows = await page.evaluate(() => sessionStorage.getItem('kx_import_tasks_v1')!);
  const copying = page.waitForEvent('popup');
  // A window opened this way begins with a copy of its opener's session storage, and so with the
  // same list of tasks.
  await page.evaluate(() => void open(location.href));
  const copy = await copying;
  // The import belongs to the tab that is uploading it, so the copy has to let go of it. The
  // question mark covers the time before the import object exists.
  await expect.poll(() => copy.evaluate(() => window.__kxImport?.tasks())).toEqual([]);
  line.open();
  await expect.poll(() => states(page)).toEqual(['一.wav done']);

  const restored = await context.newPage();
  await restored.addInitScript((stored) => sessionStorage.setItem('kx_import_tasks_v1', stored), rows);
  await restored.goto('/odalen/app/');
  await expect.poll(() => states(restored)).toEqual(['一.wav done']);
  // One upload for three tabs: the restored one has found out that the import was done without
  // sending the file.
  expect(uploads).toHaveLength(1);
});

/** Runs in the page: the number of imported files that it has copied to the disk. */
async function copiedFiles(): Promise<number> {
  // Turns a database request into a promise. It has no path for errors, so a failing request would
  // leave the caller waiting until the test times out.
  const done = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const database = await done(indexedDB.open('kx_import_files'));
  const stored = await done<{ file?: File }[]>(database.transaction('files').objectStore('files').getAll());
  // A connection left open could block the page when it upgrades or deletes the database.
  database.close();
  // Entries may exist without a file, and those are no copies.
  return stored.filter(({ file }) => file).length;
}

test('a file that is deleted before its upload is uploaded from the copy; without a copy it can be chosen again', async ({
  page, person, site, playwright, launchOptions,
}, info) => {
  const importThenDelete = async (on: Page) => {
    // Real files on the disk, unlike in the other tests: a file given as a buffer has no path that
    // could be deleted.
    const paths = ['一', '二'].map((name) => info.outputPath(`${name}.wav`));
    for (const path of paths) writeFileSync(path, silence(3));
    const line = gate();
    // Holds the first upload, so the second file is still waiting when it is deleted.
    site.service.faults.add({ path: 'records', method: 'POST', until: line.opened, times: 1 });
    const chooser = on.waitForEvent('filechooser');
    await on.evaluate(() => window.__kxImport.pick('home'));
    await (await chooser).setFiles(paths);
    const sent = on.waitForRequest(isUpload);
    // A click, unlike a tap, works without touch support in the context, and this helper runs in
    // two different ones.
    await sheet(on).getByRole('button', { name: /导入 \d 个文件/ }).click();
    await sent;
    // Both entries must be in the database before the file goes; otherwise the copying would race
    // with the deletion.
    await expect.poll(() => on.evaluate(copiedFiles)).toBe(2);
    rmSync(paths[1]!);
    line.open();
  };
  // The database of a private window has only references to the chosen files.
  await person.open();
  await importThenDelete(page);
  // Exactly one such button may exist: for the second file, whose content is gone.
  await expect(page.getByRole('button', { name: '重新选择' })).toBeVisible();

  // A profile on the disk makes the browser store the contents of the files, so here the second
  // import can finish without its original.
  const profile: BrowserContext = await playwright.chromium.launchPersistentContext(info.outputPath('profile'), {
    ...launchOptions,
    serviceWorkers: 'block',
  });
  const pageWithCopies = await profile.newPage();
  await person.signInOn(pageWithCopies);
  await pageWithCopies.goto(`${site.origin}/odalen/app/`);
  await importThenDelete(pageWithCopies);
  await expect.poll(() => states(pageWithCopies)).toEqual(['一.wav done', '二.wav done']);
  await profile.close();
});

test('imports succeed without a database and after a rate limit; removing one during its upload leaves no recording', async ({
  page, person, site,
}) => {
  await page.clock.install();
  await page.addInitScript(() => {
    indexedDB.open('kx_import_files', 1);
    // Waits for the connection above to close. Until then, the page can't open the database.
    indexedDB.deleteDatabase('kx_import_files');
  });
  await person.open();
  const line = gate();
  site.service.faults.add({ path: 'records', method: 'POST', until: line.opened, times: 1 });
  // The second refusal is for a different upload than the held one. It names a pause of three
  // seconds, after which the file has to be sent again.
  site.service.faults.add({
    path: 'records',
    method: 'POST',
    status: 429,
    body: '{"ok":false,"error":{"code":"QUOTA_RATE_LIMITED","message":"exceeded 200 req/min","retryAfter":3}}',
    times: 1,
  });
  await choose(page, file('一.wav'), file('二.wav'));
  let isSent = false;
  // Runs on the side and only sets the flag, so that the loop below can move the clock in small
  // steps until the upload has been sent.
  void page.waitForRequest(isUpload).then(() => (isSent = true));
  await send(page);
  // From here on, the clock moves only in small steps: otherwise both files might leave the expected states too soon.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
  while (!isSent) await page.clock.runFor(500);
  await expect.poll(() => states(page)).toEqual(['一.wav processing', '二.wav uploading']);
  await page.clock.resume();
  // The first file has been sent, but its answer is held back: the page can't know yet which
  // recording it would have to delete.
  await page.evaluate(() => window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'remove'));
  await expect.poll(() => states(page)).toEqual(['二.wav uploading']);
  line.open();
  await expect(async () => {
    // Six seconds per attempt are more than the three that the refusal asked for.
    await page.clock.runFor(6000);
    expect(await states(page)).toEqual(['二.wav done']);
  }).toPass();
  // The first file was sent completely, so a recording of it may have come into being after its
  // removal. It has to be gone too.
  expect(site.service.shownRecords(person.phone).map(({ title }) => title)).toEqual(['二.wav']);
});

test('over HTTP, without Web Locks and randomUUID, imports, retries and recordings work', async ({ page, person }) => {
  await page.addInitScript(() => {
    // Browsers offer both functions only in secure contexts. Taking them away on an ordinary page
    // has the same effect on the app as plain HTTP.
    Object.defineProperty(navigator, 'locks', { value: undefined });
    Object.assign(crypto, { randomUUID: undefined });
  });
  await person.open();
  await choose(page, file('一.wav'));
  await send(page);
  await expect.poll(() => states(page)).toEqual(['一.wav done']);
  await page.getByText('一.wav').first().tap();
  await expect(page.getByRole('tab', { name: '转写' })).toBeVisible();
  await page.evaluate(() => {
    const payload = {
      blob: new Blob(['sound']),
      title: '本机录音',
      duration_sec: 5,
      audioExt: 'webm',
      client_ref: 'ref',
      dft: '',
      language: 'zh',
    };
    // Queues a recording as if its upload had failed for lack of a connection; the scan below has
    // to send it without the two functions as well.
    return window.__kxEnqueueOffline('web', payload, 'Failed to fetch');
  });
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
});

test('a file that is too long is refused, even if the user taps Import before its length is known', async ({ page, person }) => {
  await page.addInitScript(() => {
    // Each media element claims six hours, or 21,600 seconds, one hour more than the limit. The
    // small file itself doesn't matter.
    Object.defineProperty(HTMLMediaElement.prototype, 'duration', { get: () => 6 * 3600 });
    const play = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'src')!;
    // Delays the address of a media element by 1.5 seconds, so the length stays unknown that long.
    // The spread keeps the original getter.
    Object.defineProperty(HTMLMediaElement.prototype, 'src', { ...play, set(this: HTMLMediaElement, address) {
      setTimeout(() => play.set!.call(this, address), 1500);
    } });
  });
  await person.open();
  await choose(page, file('整天.wav'));
  // Clicks within the page, without the checks that a tap makes first. Those could use up the time
  // in which the length is still unknown.
  await sheet(page).locator('[data-preflight-act="confirm"]').evaluate((button: HTMLElement) => button.click());
  await expect(sheet(page)).toContainText('录音过长（单个文件最多 5 小时）');
  expect(await states(page)).toEqual([]);
});

test('a recording that stays unreadable ends as failed, and so does a failed import without minutes', async ({
  page, person, site,
}) => {
  person.has({ id: 'locked' });
  await person.open();
  site.service.faults.add({ path: 'records/locked', status: 403, body: '{"ok":false,"error":{"code":"FORBIDDEN","message":"no"}}' });
  await page.evaluate(() => {
    window.__kxPending.enqueue({ id: 'locked' });
    const [entry] = window.__kxPending.list();
    // Dates the start back by three hours, 3 times 3,600,000 ms, so that the waiting counts as too
    // long without simulating the clock.
    localStorage.setItem('kx_pending_v1', JSON.stringify([{ ...entry, state: 'transcribing', startedAt: Date.now() - 3 * 3_600_000 }]));
  });
  await page.reload();
  await expect.poll(() => page.evaluate(() => window.__kxPending.rows().map(({ failed }) => failed))).toEqual([true]);

  // Makes the service's processing so slow that it doesn't finish until the value is set to 1
  // below.
  site.service.stepMs = 1e9;
  await choose(page, file('备忘.wav'));
  // Switches the minutes off: for this import, a failure can't show itself as a failure of the
  // minutes.
  await sheet(page).getByRole('switch', { name: '生成纪要' }).tap();
  await send(page);
  await expect.poll(() => states(page)).toEqual(['备忘.wav processing']);
  // The state changes when the file has been sent, before the service has created the record.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
  // The last recording is the imported one only because of the wait above. Before that it would be
  // the locked one.
  site.service.store.account(person.phone).records.at(-1)!.outcome = 'failed';
  site.service.stepMs = 1;
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.getByText('这条没能整理好')).toBeVisible();
});

test.describe('inside the shell', () => {
  /** Opens the app again. A killed one loses its session storage. */
  const kill = async (page: Page) => {
    // Removing the list as the page goes away leaves the new page to rely on what else was stored,
    // above all on the shell's list.
    await page.evaluate(() => addEventListener('pagehide', () => sessionStorage.removeItem('kx_import_tasks_v1')));
    await page.reload();
  };

  test('imports of another user are neither shown nor uploaded', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    site.service.faults.add({ path: 'records', method: 'POST', status: 502, body: '{"ok":false,"error":{"message":"坏了"}}' });
    await choose(page, file('私人.wav'));
    await send(page);
    await expect.poll(() => states(page)).toEqual(['私人.wav failed']);
    // With the fault gone, an upload for the wrong user would succeed and be found in the account
    // below.
    site.service.faults.clear();
    const next = `139${person.phone.slice(3)}`;
    await page.evaluate(() => window.KestroAuth.logout());
    await signIn(page, next);
    await page.reload();
    await page.waitForFunction(() => '__kxImport' in window);
    await page.clock.runFor(10_000);
    await settle(page);
    expect(await states(page)).toEqual([]);
    await page.evaluate(() => window.KestroAuth.logout());
    await signIn(page, person.phone);
    await page.reload();
    // The owner sees the import again in the state in which it was left. It is uploaded after an
    // explicit retry.
    await expect.poll(() => states(page)).toEqual(['私人.wav failed']);
    await page.evaluate(() => window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'retry'));
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    expect(site.service.shownRecords(next)).toHaveLength(0);
  });

  test('files confirmed just before another user signs in are uploaded for their owner', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await choose(page, file('私人.wav'));
    // The token has expired: the page renews it before it starts the shell's upload.
    await page.evaluate(() => localStorage.setItem('kestro_access_exp', '1'));
    const line = gate();
    // Holds the renewal of the token, which stands between the confirmation and the start of the
    // upload. The change of user fits exactly into this gap.
    site.service.faults.add({ path: 'auth/refresh', method: 'POST', until: line.opened });
    const renewing = page.waitForRequest(/auth.refresh/);
    await send(page);
    await renewing;
    const next = `139${person.phone.slice(3)}`;
    await page.evaluate(() => void window.KestroAuth.logout());
    await signIn(page, next);
    // The renewal that began for the first user is answered when the second is already signed in.
    // The page must not start the upload with what it gets now.
    line.open();
    await (await renewing).response();
    await settle(page);
    await page.clock.runFor(10_000);
    await settle(page);
    expect(site.service.shownRecords(next)).toHaveLength(0);
    await page.evaluate(() => void window.KestroAuth.logout());
    await signIn(page, person.phone);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('a file can be chosen again after it was removed; two messages at once are shown one after the other', async ({ page, person }) => {
    await person.openInShell();
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      // The id stays the same with each choice, so the app can't tell a file chosen again from the
      // removed one by its id.
      const staged = { id: 'same', name: '会议.wav', size: 48_044, mime: 'audio/wav', createdAt: 1, state: 'staged' };
      let items = [staged];
      let rejected: string[] = [];
      shell.pickImportFiles = async () => ({ items: (items = [staged]), rejected });
      shell.listImportTasks = async () => ({ items });
      // Removing the file empties the shell's list, which is what makes it possible to choose it
      // again.
      shell.cancelImportTask = async () => (items = []);
      // After this event, choosing reports two unreadable files next to the staged one, so that
      // both messages are due at the same time.
      addEventListener('unreadable', () => (rejected = ['a', 'b']));
      items = [];
    });
    const pick = () => page.evaluate(() => window.__kxImport.pick('home'));
    await pick();
    await sheet(page).getByRole('button', { name: '取消' }).tap();
    await expect(sheet(page)).toBeHidden();
    await pick();
    await expect(sheet(page)).toContainText('会议.wav');
    await page.evaluate(() => dispatchEvent(new Event('unreadable')));
    // The file is in the sheet already and wasn't removed this time. The same choice that was
    // accepted before now has to lead to the message about a duplicate.
    await pick();
    await expect(page.getByText('该文件已在导入列表中')).toBeVisible();
    await expect(page.getByText('已跳过 2 个无法读取的文件')).toBeVisible();
  });

  test('after a restart an import is a single task, and no unwanted minutes are requested', async ({ page, person, site }) => {
    await page.clock.install();
    site.service.stepMs = 1e9;
    await person.openInShell();
    // The first upload breaks after four seconds, so the app is killed while the import is neither
    // done nor failed.
    const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 4000, drop: 'request', times: 1 }).hit;
    await choose(page, file('备忘.wav'));
    await sheet(page).getByRole('switch', { name: '生成纪要' }).tap();
    await send(page);
    await sent;
    await kill(page);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    await expect.poll(() => states(page)).toEqual(['备忘.wav processing']);
    await kill(page);
    // The name is left open here: the list that held it is gone with the killed page, and only the
    // state matters.
    await expect.poll(() => states(page)).toEqual([expect.stringContaining('processing')]);
    await page.clock.runFor(5000);
    await settle(page);
    // The shell's import and the recording in the service are the same thing and may not appear as
    // two tasks.
    expect(await page.evaluate(() => window.__kxImport.tasks().length)).toBe(1);
    site.service.stepMs = 1;
    await expect.poll(() => states(page)).toEqual([expect.stringContaining('done')]);
    await page.clock.runFor(5000);
    await settle(page);
    // Minutes were switched off before the first kill. A restarted page that had forgotten this
    // would ask for them with a request ending in reprocess.
    expect(
      site.service.log.filter(({ path }) => path.endsWith('/reprocess') && path.includes(site.service.shownRecords(person.phone)[0]!.id)),
    ).toEqual([]);
  });

  test('an import that failed during an outage is uploaded seconds after the killed app is opened again', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    // Covers all paths, as in an outage of the whole service.
    site.service.faults.add({ path: '*', status: 502, body: '<html>' });
    await choose(page, file('一.wav'));
    await send(page);
    await expect.poll(() => states(page)).toEqual(['一.wav failed']);
    // A minute of failures lets the pause before the next retry grow. The restarted app may not
    // wait for the rest of it.
    await page.clock.runFor('01:00');
    await kill(page);
    site.service.faults.clear();
    await expect.poll(() => states(page)).toEqual(['一.wav failed']);
    // Ten simulated seconds have to be enough, counted from the new start.
    await page.clock.runFor('00:10');
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('an upload that the shell refuses to start can be retried; a start that a reload cuts off is repeated', async ({ page, person }) => {
    await person.openInShell();
    await page.evaluate(() => (window.KestroNative!.startImportTasks = async () => Promise.reject(new Error('稍后再试'))));
    await choose(page, file('一.wav'));
    await send(page);
    await expect.poll(() => states(page)).toEqual(['一.wav failed']);
    // A retry starts the upload only if the shell's last list still had the file: wait for the next list.
    await page.evaluate(() => new Promise((listed) => {
      const shell = window.KestroNative!;
      const list = shell.listImportTasks!;
      // This start is never answered. The task therefore stays in the state of uploading until the
      // reload.
      shell.startImportTasks = () => new Promise(() => undefined);
      shell.listImportTasks = async () => {
        const answer = await list();
        // The timer runs after the answer has been handed on, so the page has had its turn with
        // the list before the test continues.
        setTimeout(listed);
        return answer;
      };
    }));
    // The result isn't awaited, because the start that it triggers doesn't end.
    await page.evaluate(() => void window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'retry'));
    await expect.poll(() => states(page)).toEqual(['一.wav uploading']);
    // The reload also removes the replaced functions, so the repeated start reaches the shell
    // itself.
    await page.reload();
    await expect.poll(() => states(page)).toEqual(['一.wav done']);
  });

  test('an import that the shell had not begun when the storage was lost is uploaded once the user claims it', async ({ page, person, site }) => {
    await person.openInShell();
    // The shell has taken over the file, but the order to upload it gets no answer. The import is
    // thus known to the shell without having begun.
    await page.evaluate(() => (window.KestroNative!.startImportTasks = () => new Promise(() => undefined)));
    await choose(page, file('一.wav'));
    await send(page);
    await page.evaluate(() => window.KestroAuth.logout());
    await loseStorage(page);
    // It would sign in another user.
    site.service.faults.add({ path: 'auth/onekey', method: 'POST', ...refusal(401, 'UNAUTHORIZED', '请用验证码登录') });
    await page.goto('/odalen/app/?embed=android');
    await signIn(page, person.phone);
    await page.reload();
    // With the storage lost, nothing on the page says whose file it is. It is uploaded only after
    // the signed-in user has claimed it.
    await page.getByRole('button', { name: '上传到我的账号' }).tap();
    await page.evaluate(() => window.__kxNavigateTo('talk'));
    await expect.poll(() => site.service.shownRecords(person.phone).map(({ title }) => title)).toEqual(['一.wav']);
  });

  test('an import that failed in the shell while offline is done once its minutes are there', async ({ page, person, site, context }) => {
    await person.openInShell();
    site.service.stepMs = 1e9;
    await choose(page, file('采访.wav'));
    await send(page);
    await expect.poll(() => states(page)).toEqual(['采访.wav processing']);
    // The file has already been sent; only the wait for its result is interrupted. So the import
    // is shown as failed although the service has the recording.
    await context.setOffline(true);
    await expect.poll(() => states(page)).toEqual(['采访.wav failed']);
    await context.setOffline(false);
    site.service.stepMs = 1;
    // Makes the page look at its pending recordings now, instead of at the next regular time.
    await page.evaluate(() => window.__kxPending.kick());
    await expect.poll(() => states(page)).toEqual(['采访.wav done']);
    // The shell has nothing left to list, while the page must go on showing the import as done.
    await expect.poll(() => page.evaluate(async () => (await window.KestroNative!.listImportTasks!())!.items)).toBeNull();
    expect(await states(page)).toEqual(['采访.wav done']);
    // A second recording would mean that the failed import had been uploaded again instead of
    // being recognized.
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });

  test('if the shell refuses to remove an import, its reason is shown', async ({ page, person, site }) => {
    await person.openInShell();
    site.service.faults.add({ path: 'records', method: 'POST', status: 502, body: '{"ok":false,"error":{"message":"坏了"}}' });
    await choose(page, file('一.wav'));
    await send(page);
    await expect.poll(() => states(page)).toEqual(['一.wav failed']);
    await page.evaluate(() => {
      window.KestroNative!.cancelImportTask = async () => Promise.reject(new Error('文件正在使用'));
      // Returned, so that evaluate waits for the removal. The rejection has to be handled inside
      // act, for otherwise this call would throw before the toast is looked at.
      return window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'remove');
    });
    await expect(page.locator('#kx-toast')).toHaveText('文件正在使用');
  });
});
