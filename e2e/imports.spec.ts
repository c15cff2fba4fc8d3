/*
 * Imports audio files through the page in a real browser and compares what the page shows with
 * what the local service has stored. A test usually signs a person in, hands files to the file
 * chooser, confirms them in the sheet and then polls the page's task states and the service's
 * records, since both change in the background. The service object is the lever: faults refuse,
 * delay or drop requests, stepMs stretches or shortens the processing, and the log tells how often
 * something was uploaded. A fault has to be in place before the tap that starts the upload it is
 * meant for.
 */
import type { Page, Request } from '@playwright/test';
import { truncate, writeFile } from 'node:fs/promises';
import { silence } from '../local/service/silence';
import { refusal } from './refusal';
import { expect, test, type Site } from './site';
import { settle } from './timing';

/**
 * An in-memory file for the chooser. The buffer can be replaced, for example by an empty one, to
 * get a file that the checks reject.
 */
const file = (name: string, buffer = silence(3)) => ({ name, mimeType: 'audio/wav', buffer });

/**
 * Takes either paths on disk or in-memory files, not a mixture, because setFiles accepts arrays of
 * one kind.
 */
async function choose(page: Page, files: string[] | ReturnType<typeof file>[]): Promise<void> {
  // The wait has to begin before pick() runs, or the event could fire with nobody listening. It is
  // therefore awaited only afterwards.
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => window.__kxImport.pick('home'));
  await (await chooser).setFiles(files);
}

/**
 * The end of the URL is compared, so that a POST to records/<id>/reprocess doesn't pass for an
 * upload.
 */
const isUpload = (request: Request) => request.method() === 'POST' && request.url().endsWith('/records');
/**
 * `call` is a position in the service's log: a test keeps log.length at some moment and later
 * counts the uploads that were logged from there on.
 */
const uploadsSince = ({ service }: Site, call: number) =>
  service.log.slice(call).filter(({ method, path }) => method === 'POST' && path === 'records').length;
const sheet = (page: Page) => page.getByRole('dialog', { name: '导入录音' });
/**
 * One string for each task, such as "会议.wav done", in the page's own order. Comparing the whole
 * array thus also checks the number and the order of the tasks.
 */
const states = (page: Page) => page.evaluate(() => window.__kxImport.tasks().map(({ name, userState }) => `${name} ${userState}`));

/** The number of files that the page has copied to the disk for their upload. */
const copiedFiles = (page: Page) => page.evaluate(async () => {
  // Defined inside the callback because evaluate sends the function's source to the page, where
  // the helpers of this module don't exist.
  const answer = <T>(request: IDBRequest<T>) => new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
  // Opened without a version, the database is taken as it stands. The page must have created the
  // store by then, for transaction() throws on an unknown name.
  const database = await answer(indexedDB.open('kx_import_files'));
  const count = await answer(database.transaction('files').objectStore('files').count());
  // A connection left open would block the page if it wanted to upgrade or delete the database.
  database.close();
  return count;
});

test('chosen files are checked, shown and become recordings', async ({ page, person, site }, info) => {
  await person.open();
  // Writes a real file and then sets its length. With the default size the truncation changes
  // nothing; a larger size extends the file with zero bytes, which gives a huge file without
  // building it in memory.
  const onDisk = async (name: string, content: Buffer, size = content.length) => {
    const path = info.outputPath(name);
    await writeFile(path, content);
    await truncate(path, size);
    return path;
  };
  const meeting = await onDisk('产品周会.wav', silence(3));
  await choose(page, [meeting, await onDisk('空.wav', Buffer.alloc(0)), await onDisk('访谈.wav', silence(65))]);
  // The same path again is refused as a duplicate. Together with the empty file that makes two
  // rejected files, while the accepted ones remain two: 3 seconds, and 65 seconds shown as 01:05.
  await choose(page, [meeting]);
  await expect(sheet(page)).toContainText('2 个文件 · 确认后导入');
  await expect(sheet(page)).toContainText('01:05');
  await expect(sheet(page).locator('[data-preflight-rejected]')).toContainText('有 2 个文件无法导入');
  await expect(sheet(page).locator('[data-preflight-rejected]')).toContainText('重复文件');

  // 500 × 1024 × 1024 is 524,288,000, so this file is one byte over the limit. The two files
  // accepted earlier must survive its rejection.
  await choose(page, [await onDisk('太大.wav', silence(3), 524_288_001)]);
  await expect(sheet(page).locator('[data-preflight-rejected]')).toContainText('文件过大（单个文件最多 500MB）');
  await sheet(page).getByRole('button', { name: '导入 2 个文件' }).tap();

  await expect.poll(() => states(page)).toEqual(['产品周会.wav done', '访谈.wav done']);
  const records = site.service.shownRecords(person.phone);
  // The copies exist for the upload's sake, so none may be left on the disk once both tasks are
  // done.
  expect(await copiedFiles(page)).toBe(0);
  expect(records.map(({ title, duration_sec }) => [title, duration_sec])).toEqual([['产品周会.wav', 3], ['访谈.wav', 65]]);
});

test('a double tap removes only one of the chosen files', async ({ page, person }) => {
  await person.open();
  await choose(page, ['一.wav', '二.wav', '三.wav'].map((name) => file(name)));
  // The second click of the pair hits the same spot after the first has already changed the list.
  // If both counted, one file would remain instead of two.
  await sheet(page).getByRole('button', { name: '移除此文件' }).last().dblclick();
  await expect(sheet(page)).toContainText('2 个文件 · 确认后导入');
});

// The three moments differ in what the service knows when the page dies: nothing of the file, a
// record whose reply the page never got, or a record that the page knows of and that is still
// being processed.
for (const [moment, drop] of [
  ['before the upload arrives', 'request'],
  ['before its reply', 'reply'],
  ['while the minutes are made', undefined],
] as const) {
  test(`an import whose page is killed ${moment} becomes exactly one recording`, async ({ page, person, site }) => {
    await person.open();
    // `hit` resolves when the fault catches the upload, and the delay of a minute keeps the
    // request open until the page is closed. With times: 1 the next page's upload isn't affected.
    // Without a drop, `cut` is undefined and awaiting it passes at once.
    const cut = drop && site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop, times: 1 }).hit;
    // 1e9 ms are more than eleven days, so the processing can't end while the first page lives.
    if (!drop) site.service.stepMs = 1e9;
    await choose(page, [file('会议.wav')]);
    await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
    await cut;
    // The copy is kept until the page knows that its upload succeeded. A lost reply therefore
    // leaves one copy just as a lost request does, although the service has the record by then.
    await expect.poll(() => copiedFiles(page)).toBe(drop ? 1 : 0);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(drop === 'request' ? 0 : 1);
    // A page of the same context shares localStorage and IndexedDB with the old one but not its
    // sessionStorage, so it must pick up the import from what outlives a tab.
    const next = await page.context().newPage();
    await page.close();
    site.service.stepMs = 300;
    // Taken after the old page has been closed, so that the uploads counted from here are those of
    // the new page.
    const before = site.service.log.length;
    await next.goto('/odalen/app/');

    await expect.poll(() => site.service.shownRecords(person.phone).map(({ enrichment_status }) => enrichment_status)).toEqual(['done']);
    // every() is true for an empty list as well: the new page may show the import as done or have
    // no task for it.
    await expect.poll(async () => (await states(next)).every((state) => state.endsWith('done'))).toBe(true);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
    // Only the lost request justifies sending the file again. In the other two cases the record
    // exists, and a second upload would double it.
    expect(uploadsSince(site, before)).toBe(drop === 'request' ? 1 : 0);
  });
}

test('an import without minutes is done after its transcription, also in a second tab', async ({ page, person, site }) => {
  await person.open();
  site.service.stepMs = 1e9;
  await choose(page, [file('备忘.wav')]);
  // Switches the minutes off for this import, so that the transcript alone has to complete it.
  await sheet(page).getByRole('switch', { name: '生成纪要' }).tap();
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect.poll(() => states(page)).toEqual(['备忘.wav processing']);
  // The second tab reads only at its start which recordings are being processed.
  await expect.poll(() => page.evaluate(() => window.__kxPending.rows().length)).toBe(1);
  const other = await page.context().newPage();
  await other.goto('/odalen/app/');
  // The second tab names its task without the extension, whereas the first one still shows the
  // name of the file.
  await expect.poll(() => states(other)).toEqual(['备忘 processing']);
  site.service.stepMs = 1;
  await other.getByText('转写已完成 · 查看').tap();
  await expect(other.getByRole('tab', { name: '转写' })).toHaveAttribute('aria-selected', 'true');
  // The two tabs use different names for the same import, so only the state is compared.
  for (const tab of [page, other]) await expect.poll(() => states(tab)).toEqual([expect.stringContaining('done')]);
  const [record] = site.service.shownRecords(person.phone);
  expect(record!.transcript).toBeTruthy();
  // Missing and empty minutes are equally right here.
  expect(record!.summary ?? '').toBe('');
  // The page mustn't take the absent minutes for a failure and ask the service to make them after
  // all.
  expect(site.service.log.some(({ path }) => path === `records/${record!.id}/reprocess`)).toBe(false);
});

test('an unfinished import is not uploaded to the account of the next user', async ({ page, person, site }) => {
  await person.open();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', delayMs: 60_000, drop: 'request', times: 1 }).hit;
  await choose(page, [file('私人.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await sent;
  await expect.poll(() => copiedFiles(page)).toBe(1);
  // Adding a digit to the phone number gives a second account, different from the person's own.
  const session = site.service.store.startSession(site.service.store.account(`${person.phone}9`));
  // Replaces the signed-in user in the browser's storage, as if somebody else had signed in. The
  // task list goes, but the copied file stays in IndexedDB, and that is what the reloaded page
  // could wrongly upload.
  await page.evaluate(({ access, refresh, user }) => {
    sessionStorage.removeItem('kx_import_tasks_v1');
    Object.assign(localStorage, { kestro_access: access, kestro_refresh: refresh, kestro_user: JSON.stringify(user) });
  }, session);
  await page.reload();
  await choose(page, [file('自己的.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  // The exact array shows that the private file doesn't appear as a task of the new user either.
  await expect.poll(() => states(page)).toEqual(['自己的.wav done']);
  expect(site.service.shownRecords(`${person.phone}9`)).toHaveLength(1);
});

test('imports continue after a broken connection; uploaded files are listed before the others', async ({ page, person, site }) => {
  await person.open();
  // Without an end of the processing, only the end of the upload makes the page read the list.
  site.service.stepMs = 1e9;
  // The first upload uses up this fault, which merely delays it by a millisecond. Later uploads
  // meet the next one, which drops them until the faults are cleared. So 一.wav arrives while the
  // other two wait for the network.
  site.service.faults.add({ path: 'records', method: 'POST', delayMs: 1, times: 1 });
  site.service.faults.add({ path: 'records', method: 'POST', delayMs: 1000, drop: 'request' });
  await choose(page, ['一', '二', '三'].map((name) => file(`${name}.wav`)));
  await sheet(page).getByRole('button', { name: '导入 3 个文件' }).tap();
  await expect(page.locator('.kx-rl-task').filter({ hasText: '三.wav' })).toContainText('等待网络');
  await expect(page.locator('.kx-rl-row')).toHaveText(/一\.wav/);
  // Going offline and online again gives the page the signal to continue. The faults are cleared
  // in between, so that the resumed uploads meet a working service.
  await page.context().setOffline(true);
  site.service.faults.clear();
  site.service.stepMs = 300;
  await page.context().setOffline(false);
  await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done', '三.wav done']);
  // Three records, not more: the attempts that were dropped on their way have created nothing.
  expect(site.service.shownRecords(person.phone)).toHaveLength(3);

  // A gateway's size limit may change: the upload can be retried.
  site.service.faults.add({ path: 'records', method: 'POST', status: 413, body: '<html>' });
  await choose(page, [file('四.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect(page.getByRole('button', { name: '重试' })).toBeVisible();
});

test('an import whose upload reply was lost is found in the list of recordings, and not uploaded again', async ({ page, person, site }) => {
  // Installed before the page loads, so that the page's timers run on this clock and can be moved
  // forward below.
  await page.clock.install();
  await person.open();
  // The service stores the file but its reply is lost, and without `times` this holds for each
  // upload until the faults are cleared.
  site.service.faults.add({ path: 'records', method: 'POST', drop: 'reply' });
  await choose(page, [file('会议.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect.poll(() => states(page)).toEqual(['会议.wav waiting_network']);
  // Reading the list is enough to settle the import: the page finds the recording there and
  // matches it to the waiting task.
  await page.evaluate(() => window.__kx_app.loadList());
  await expect.poll(() => states(page)).toEqual(['会议.wav done']);
  // The page reads the list by itself after its pause.
  await choose(page, [file('访谈.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect.poll(() => states(page)).toEqual(['会议.wav done', '访谈.wav waiting_network']);
  // From here an upload would succeed and be logged, so the count of zero below shows that the
  // page looked in the list first.
  site.service.faults.clear();
  const before = site.service.log.length;
  // Repeats the block until its expectation holds, which spares the test from knowing how long the
  // page's pause is.
  await expect(async () => {
    // Short steps: the page waits for the list for ten seconds.
    await page.clock.runFor('00:05');
    await settle(page);
    expect(await states(page)).toEqual(['会议.wav done', '访谈.wav done']);
  }).toPass();
  expect(uploadsSince(site, before)).toBe(0);
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
});

test('a failed import shows its reason and can be retried', async ({ page, person, site }) => {
  const counted: unknown[] = [];
  // Has to be exposed before the page is opened, so that the page finds the function when it
  // reports its first event.
  await page.exposeFunction(
    'kestroTrack',
    (category: string, event: string, props: { status?: number }) => category === 'import' && counted.push([event, props.status]),
  );
  await person.open();
  // Only the first upload gets the 502. The second file still goes through, so this failure
  // doesn't stop the queue, unlike the refusals in the tests further below.
  site.service.faults.add({ path: 'records', method: 'POST', status: 502, body: '<html>', times: 1 });
  await choose(page, [file('一.wav'), file('二.wav')]);
  await sheet(page).getByRole('button', { name: '导入 2 个文件' }).tap();
  await expect.poll(() => states(page)).toEqual(['一.wav failed', '二.wav done']);
  const [failed] = await page.evaluate(() => window.__kxImport.tasks());
  expect(failed).toMatchObject({ err: 'HTTP 502', retryable: true });
  await expect(page.locator('.kx-rl-task')).toContainText('将自动重试');
  // Retries at once instead of waiting for the automatic retry that the task announces.
  await page.evaluate((tid) => window.__kxImport.act(tid, 'retry'), failed!.tid);
  await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done']);
  // One failure with its status, then a success for 二.wav and one for the retried 一.wav. Successes
  // carry no status.
  expect(counted).toEqual([['upload_failed', 502], ['upload_ok', undefined], ['upload_ok', undefined]]);
});

// The second reply has no readable message, just the start of an HTML page, so the text that users
// see has to come from the page itself.
for (const [situation, reason, fault] of [
  ['once the quota is used up', '本月额度已用完', refusal(402, 'QUOTA_EXCEEDED', '本月额度已用完')],
  ['once a gateway limits the uploads a minute', '请求过于频繁', { status: 429, body: '<html>' }],
] as const) {
  test(`${situation}, no further imports are uploaded; a retry uploads all of them`, async ({ page, person, site }) => {
    await person.open();
    const uploads = () => site.service.log.filter(({ method, path }) => method === 'POST' && path === 'records').length;
    site.service.faults.add({ path: 'records', method: 'POST', ...fault });
    const before = uploads();
    await choose(page, ['一', '二', '三'].map((name) => file(`${name}.wav`)));
    await sheet(page).getByRole('button', { name: '导入 3 个文件' }).tap();
    await expect(page.locator('.kx-rl-task', { hasText: reason })).toHaveCount(3);
    // One request for three files: after the first refusal the other two take over its reason
    // without being sent.
    expect(uploads()).toBe(before + 1);
    site.service.faults.clear();
    // A retry of the first task must set the other two going as well.
    await page.evaluate(() => window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'retry'));
    await expect.poll(() => states(page)).toEqual(['一.wav done', '二.wav done', '三.wav done']);
  });
}

test('an import whose minutes are missing gets them on a retry', async ({ page, person, site }) => {
  await person.open();
  site.service.stepMs = 1e9;
  await choose(page, [file('会议.wav')]);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect.poll(() => states(page)).toEqual(['会议.wav processing']);
  // The state changes when the file has been sent, before the service has created the record.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  const [record] = site.service.store.account(person.phone).records;
  // Empties the result that the service is going to deliver, while the long step still keeps the
  // record in processing. The transcript stays, so the import ends with the minutes missing.
  Object.assign(record!.final, { summary: '', decisions: [], todos: [] });
  // As long as this stands, a request to make the minutes again fails, and the task keeps its
  // error.
  site.service.faults.add({ path: `records/${record!.final.id}/reprocess`, method: 'POST', status: 503 });
  site.service.stepMs = 1;
  await page.evaluate(() => window.__kxPending.kick());
  await expect.poll(() => page.evaluate(() => window.__kxImport.tasks().map(({ err }) => err))).toEqual(['纪要还没整理好']);
  site.service.faults.clear();
  // Later reads still lack the minutes: the page has to take them from the reply to the retry.
  const { id, transcript } = record!.final;
  site.service.faults.add({
    path: `records/${id}`,
    method: 'GET',
    status: 200,
    body: JSON.stringify({ ok: true, data: { id, transcript, enrichment_status: 'done' } }),
  });
  await page.evaluate(() => window.__kxImport.act(window.__kxImport.tasks()[0]!.tid, 'retry'));
  await expect.poll(() => states(page)).toEqual(['会议.wav done']);
  expect(site.service.shownRecords(person.phone)[0]!.summary).toBeTruthy();
});

test('inside the shell, an import continues after a reload', async ({ page, person, site }) => {
  await person.openInShell();
  await choose(page, [file('设备录音.wav'), file('空.wav', Buffer.alloc(0))]);
  await expect(sheet(page).locator('[data-preflight-rejected]')).toContainText('空.wav');
  // The wait is set up before the tap, and the reload follows as soon as the request has left,
  // which interrupts the upload.
  const sent = page.waitForRequest(isUpload);
  await sheet(page).getByRole('button', { name: '导入 1 个文件' }).tap();
  await sent;
  await page.reload();
  await expect.poll(() => states(page)).toEqual(['设备录音.wav done']);
  // The chosen and rejected files belong to the earlier visit, so the sheet mustn't come back with
  // the task.
  await expect(sheet(page)).toBeHidden();
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

for (const who of ['page', 'shell']) {
  test(`a failed import by the ${who} ends once another device has mended its recording, and a retry overwrites nothing`, async ({ page, person, site }) => {
    const names = ['一.wav', '二.wav', '无人说话.wav'];
    const failed = { metadata: { asr_failed: true } };
    person.has({ id: 'r1', ...failed }, { id: 'r2', ...failed }, { id: 'r3', ...failed });
    // The failed tasks are written in the form in which either the page or the shell stores them.
    // Task 0 belongs to record r1, task 1 to r2 and task 2 to r3. For the page, the first lacks
    // its minutes and the others their transcripts.
    const tasks = names.map((name, index) => {
      const common = { name, size: 1, retryable: true };
      const failure = who === 'page' && index === 0 ? 'summary_failed' : 'transcribe_failed';
      const [id, record] = [`import ${index}`, `r${index + 1}`];
      return who === 'page'
        ? { ...common, tid: id, nativeId: '', native: false, state: failure, pct: 100, recId: record, err: '', generateSummary: true }
        : { ...common, id, state: 'failed', errorCategory: failure, recordId: record, upload: {} };
    });
    // Init scripts run before the page's own code on each load, so the tasks are already stored
    // when the page reads them.
    await page.addInitScript(([kind, stored]) => {
      if (kind === 'page') sessionStorage.setItem('kx_import_tasks_v1', stored);
      else localStorage.setItem('local-shell-imports', stored);
      localStorage.setItem('kx_native_imports', '{"picker":{"generateSummary":true}}');
    }, [who, JSON.stringify(tasks)] as const);
    await (who === 'page' ? person.open() : person.openInShell());
    const rows = page.locator('.kx-rl-task b');
    // An array demands exactly these rows in this order, so later comparisons with a shorter one
    // also prove that a row has gone.
    await expect(rows).toHaveText(names);

    const mended = { transcript: '我们下周三发布新版本。', summary: '改过的纪要', metadata: {} };
    const [first, second] = site.service.store.account(person.phone).records;
    // Changes the record directly at the service, which is how a change from another device looks
    // to the page.
    Object.assign(first!.final, mended);
    await page.evaluate(() => window.__kxReclib.refresh());
    await expect(rows).toHaveText(names.slice(1));

    // The list hasn't told of this one yet.
    Object.assign(second!.final, mended);
    const before = site.service.log.length;
    // In the shell this replaces the native retry by one that leaves a mark. In the page run there
    // may be no such object; the assignment then goes to a throwaway one, and the check of the log
    // is what counts.
    await page.evaluate(() => Object.assign(window.KestroNative ?? {}, { retryImportTask: async () => performance.mark('retried') }));
    await page.locator('.kx-rl-task').first().getByRole('button', { name: '重试' }).tap();
    await page.getByRole('dialog').getByRole('button', { name: '重试' }).tap();
    await expect(rows).toHaveText(names.slice(2));
    // The prefix covers new uploads as well as requests to process a recording again, either of
    // which could overwrite the mended text.
    expect(site.service.log.slice(before).filter(({ method, path }) => method === 'POST' && path.startsWith('records'))).toEqual([]);
    expect(await page.evaluate(() => performance.getEntriesByName('retried').length)).toBe(0);
  });
}
