/*
 * Drives the Me page and what opens from it in a browser, against a simulated service: profile,
 * recording settings, vocabulary, export, account deletion and app updates. A typical test seeds
 * the person, opens the app, reaches a row through `openMe` and then compares the page with what
 * the service has stored. Tests also change that stored data directly, which plays the part of
 * another device. Faults have to be added before the action that sends their request. Gates hold a
 * reply until the test opens them, so races are decided by the order of the steps and not by time.
 */
import { readFileSync } from 'node:fs';
import type { Page } from '@playwright/test';
import type { Recording } from '../src/core/records/recording';
import { control, record } from './recorder';
import { expect, test } from './site';
import { gate, settle, watchRequests } from './timing';

const toast = (page: Page) => page.locator('#kx-toast');

/**
 * Reaches a row through the bottom bar, so nothing may cover that bar: a sub-page that is still
 * open has to be closed first. Rows carry their name in one of two attributes, hence the double
 * selector.
 */
async function openMe(page: Page, row: string): Promise<void> {
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await page.locator(`.od-me-x [data-odme="${row}"], .od-me-x [data-r="${row}"]`).tap();
}

/**
 * Expects the export sheet to be open with its button still named 开始导出. The wait for the download
 * starts together with the tap, as a download that begins before anyone listens would be missed.
 * Its limit covers the whole export, including pauses that the service asks for. `path()` resolves
 * when the file is complete, so the text is never read half-written.
 */
async function exportedText(page: Page): Promise<string> {
  const [download] = await Promise.all([
    page.waitForEvent('download', { timeout: 60_000 }),
    page.getByRole('button', { name: '开始导出' }).tap(),
  ]);
  return readFileSync(await download.path(), 'utf8');
}

test('a changed profile shows on the Me page; a refused change keeps what was typed', async ({ page, person, site }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // This is the service's own object, not a copy: assignments to it act as another device, and the
  // checks below read from it what the page has saved.
  const { user } = site.service.store.account(person.phone);
  // A change on another device, whose reply is slower than the user.
  Object.assign(user, { occupation: '产品经理', bio: '在杭州' });
  // The form opens while the page still lacks the new occupation and bio. A save that sent every
  // field would overwrite them with the older values.
  site.service.faults.add({ method: 'GET', path: 'auth/me', delayMs: 2000, times: 3 });
  await openMe(page, 'edit');
  const name = page.getByLabel('昵称');
  await name.fill('林知远');
  // A tapped message closes the page like this: the typed name stays.
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  await openMe(page, 'edit');
  // With `times: 1` this refusal is used up by the first save, so the second one meets the fault
  // added below.
  site.service.faults.add({ method: 'PATCH', path: 'auth/me', status: 400, body: '{"message":"昵称包含敏感词"}', times: 1 });
  const save = page.getByRole('button', { name: '保存' });
  await save.tap();
  await expect(toast(page)).toHaveText('昵称包含敏感词');
  await expect(name).toHaveValue('林知远');
  // The user doesn't wait for the reply.
  site.service.faults.add({ method: 'PATCH', path: 'auth/me', status: 400, body: '{"message":"昵称已被使用"}', delayMs: 500, times: 1 });
  await save.tap();
  await page.getByRole('button', { name: '返回' }).tap();
  // This refusal arrives half a second after the save, when the form has already been closed. It
  // still has to be shown, and the refused name has to be in the field when the form is opened
  // again.
  await expect(toast(page)).toHaveText('昵称已被使用');
  await openMe(page, 'edit');
  await expect(name).toHaveValue('林知远');
  await page.getByRole('radio', { name: '保密' }).tap();
  // A change on another device while the page is open isn't undone either.
  user.bio = '在苏州';
  await save.tap();
  await expect(page.locator('.me-profile strong')).toHaveText('林知远');
  // Name and gender come from the form, while occupation and bio were changed on the service
  // alone. Saving the bio that the form was opened with would have turned 在苏州 back into 在杭州.
  expect(user).toMatchObject({ display_name: '林知远', gender: '保密', occupation: '产品经理', bio: '在苏州' });
  // Texts deleted here or on another device don't return with the next change.
  user.occupation = '';
  await openMe(page, 'edit');
  await page.getByLabel('个人简介').fill('');
  await save.tap();
  await expect(toast(page)).toHaveText('已保存');
  await openMe(page, 'edit');
  await name.fill('林远');
  await save.tap();
  await expect(page.locator('.me-profile strong')).toHaveText('林远');
  // The last save changed the name alone. A page that filled empty fields from an older copy of
  // the profile would have brought back 产品经理 or 在苏州.
  expect(user).toMatchObject({ occupation: '', bio: '' });
  // The language is saved with the same kind of request as the profile. As the message in this
  // reply is empty, the page has to show a text of its own.
  site.service.faults.add({ method: 'PATCH', path: 'auth/me', status: 400, body: '{"ok":false,"message":""}', times: 1 });
  await openMe(page, 'recset');
  await page.locator('[data-r="asr"]').tap();
  await page.getByText('英文').tap();
  await expect(toast(page)).toHaveText('设置失败，请稍后重试');
});

test('the language of transcripts and the profile are saved even if the service doesn\'t return the current one', async ({
  page, person, site,
}) => {
  await person.open();
  // Added after the start, this holds back later reads of the profile for a minute. Both saves
  // below therefore have to work without a fresh copy.
  site.service.faults.add({ method: 'GET', path: 'auth/me', delayMs: 60_000 });
  await openMe(page, 'edit');
  await page.getByRole('button', { name: '返回' }).tap();
  await openMe(page, 'recset');
  await page.locator('[data-r="asr"]').tap();
  await page.getByText('英文').tap();
  await expect(toast(page)).toHaveText('转写语言已设为「英文」');
  await page.getByRole('button', { name: '返回' }).tap();
  await openMe(page, 'edit');
  await page.getByLabel('昵称').fill('林知远');
  await page.getByRole('button', { name: '保存' }).tap();
  // Text typed now would be neither saved nor kept.
  await page.getByLabel('个人简介').focus();
  await expect(page.getByLabel('个人简介')).not.toBeFocused();
  await expect(page.locator('.me-profile strong')).toHaveText('林知远');
});

test('the language of transcripts is the one that was chosen last, here or on another device', async ({ page, person, site }) => {
  const { user } = site.service.store.account(person.phone);
  await person.open();
  user.transcribe_lang = 'zh';
  await openMe(page, 'recset');
  const language = page.locator('[data-r="asr"]');
  await expect(language).toContainText('中文');
  await page.getByRole('button', { name: '返回' }).tap();
  // In the first round the settings stay open until the old answer arrives. In the second they are
  // closed and opened again, so a choice remembered only by the closed sheet would be lost. Both
  // rounds choose another language than the one in the old answer: first 英文 against zh, then 中文
  // against what the first round saved.
  for (const [choice, isReopened] of [['英文', false], ['中文', true]] as const) {
    // This answer is older than the user's choice.
    const answer = gate();
    // Turned into text now, the answer keeps the language from before the choice, although saving
    // the choice changes `user`.
    const body = JSON.stringify({ ok: true, user });
    site.service.faults.add({ method: 'GET', path: 'auth/me', status: 200, body, until: answer.opened, times: 1 });
    // The wait has to begin before `openMe` triggers the read. Saving the choice uses the same
    // address, but comes later, so the first match is the read.
    const reading = page.waitForRequest(/auth\/me$/);
    await openMe(page, 'recset');
    await language.tap();
    await page.getByRole('button', { name: choice, exact: true }).tap();
    await expect(language).toContainText(choice);
    if (isReopened) {
      await page.getByRole('button', { name: '返回' }).tap();
      await openMe(page, 'recset');
    }
    answer.open();
    await (await reading).response();
    // The page needs time to take in the old answer. Without this pause, the check below could
    // pass before the answer had a chance to replace the choice.
    await settle(page);
    await expect(language).toContainText(choice);
    await page.getByRole('button', { name: '返回' }).tap();
  }
});

test('the row that checks for updates shows a running check', async ({ page, person }) => {
  await person.openInShell();
  await openMe(page, 'about');
  // Functions can't be passed from the page to the test, so the test keeps a handle to this object
  // and calls `none` inside the page. That answers all the checks collected so far, whichever of
  // them the row is waiting for. Resolving one twice does no harm, as a promise keeps its first
  // result.
  const answer = await page.evaluateHandle(() => {
    // The page also checks by itself, soon after its start.
    const checks: ((info: object) => void)[] = [];
    window.Capacitor!.Plugins!.KestroNative!.checkUpdate = () => new Promise((resolve) => checks.push(resolve));
    return { none: () => checks.forEach((resolve) => resolve({ needsUpdate: false })) };
  });
  const row = page.locator('[data-r="ota"]');
  await row.tap();
  await expect(row).toContainText('检查中…');
  await answer.evaluate(({ none }) => none());
  await expect(toast(page)).toHaveText('已是最新版本');
  await expect(row).not.toContainText('检查中…');
});

test('an account that can\'t be deleted shows the reason and keeps its recordings', async ({ page, person, site, context }) => {
  person.has({ title: '还在的录音' });
  await person.open();
  await openMe(page, 'edit');
  // Waits until the confirmation is gone; otherwise the next call could tap the button of the old
  // dialog.
  const ask = async () => {
    await page.locator('[data-zed="del"]').tap();
    await page.locator('.kx-cfm-ok').tap();
    await expect(page.locator('.kx-cfm-ok')).toHaveCount(0);
  };
  // Both replies have status 200 and still mean a refusal, so the page has to look into the body.
  // Without a message it shows its general text, the same as offline below. The reply with a
  // message comes second so that the offline check can't pass on a text left over from the first.
  for (const [reply, text] of [['{"ok":false}', '注销失败，请检查网络后重试'], ['{"message":"还有未完成的订单"}', '还有未完成的订单']] as const) {
    site.service.faults.add({ path: 'auth/me/delete', status: 200, body: reply, times: 1 });
    await ask();
    await expect(toast(page)).toHaveText(text);
  }
  await context.setOffline(true);
  await ask();
  await expect(toast(page)).toHaveText('注销失败，请检查网络后重试');
  await context.setOffline(false);
  // A reload drops what the page held in memory, so the recording can be shown afterwards only if
  // it is still stored.
  await page.reload();
  await page.locator('.phone-bottombar [data-proto-go="rec"]').tap();
  await expect(page.getByText('还在的录音')).toBeVisible();
  await openMe(page, 'edit');
  // No fault is left and the network is back: the same steps now delete the account.
  await ask();
  await expect(page.locator('#kx-entry-gate')).toBeVisible();
});

test('an account whose deletion was answered too late is gone at the second try, with its data on the device', async ({ page, person, site }) => {
  person.has({ title: '删掉的录音' });
  // Set up before the app opens, so that the requests of its start are watched too.
  const answered = watchRequests(page);
  await person.open();
  await openMe(page, 'edit');
  // A read that the service refuses after the deletion would end the session.
  await answered();
  const ask = async () => {
    await page.locator('[data-zed="del"]').tap();
    await page.locator('.kx-cfm-ok').tap();
  };
  // `route.fetch()` lets the deletion reach the service, and then the page gets a 504 in place of
  // the real reply. The account is gone, but the page has to assume that it isn't. The second try
  // isn't intercepted.
  await page.route('**/auth/me/delete', async (route) => {
    await route.fetch();
    await route.fulfill({ status: 504 });
  }, { times: 1 });
  await ask();
  await expect(toast(page)).toHaveText('注销失败，请检查网络后重试');
  // Read before the second try, to be compared with the id that the page notes as deleted
  // afterwards.
  const { id } = await page.evaluate(() => JSON.parse(localStorage.getItem('kestro_user')!) as { id: string });
  await ask();
  await expect(toast(page)).toHaveText('账号已注销');
  await expect(page.locator('#kx-entry-gate')).toBeVisible();
  const stored = await page.evaluate(() => [localStorage.getItem('kx_deleted_user'), localStorage.getItem('kx_list_cache_v1')]);
  // `getItem` returns null for a key that doesn't exist: the cached list has to be removed, not
  // just emptied.
  expect(stored).toEqual([id, null]);
  expect(site.service.shownRecords(person.phone)).toEqual([]);
});

test('an export waits for the rate limit, counts unreadable minutes, and makes no file after a sign-out', async ({
  page, person, site, context,
}) => {
  // Summaries and transcripts are empty so that 会议 with a number occurs just in the titles and can
  // be counted. The full stop ends the number: 会议1。 isn't part of 会议11。
  person.has(...Array.from({ length: 12 }, (_, index) => ({ id: `r${index}`, title: `会议${index}。`, summary: '', transcript: '' })));
  await person.open();
  await openMe(page, 'dataset');
  await page.locator('[data-r="export"]').tap();
  await expect(page.getByRole('button', { name: '开始导出' })).toBeVisible();
  site.service.faults.add({ path: 'records/r3/export', status: 500 });
  // Status 200 doesn't prove that there are minutes: r5 gets a web page, and r9 below gets an
  // error as JSON. Both bodies name their meeting, so copying them into the file would raise the
  // number of matches.
  site.service.faults.add({
    path: 'records/r5/export',
    status: 200,
    headers: { 'Content-Type': 'text/html' },
    body: '<p>会议5：请先登录无线网络</p>',
  });
  // Two replies ask for a pause of a second; the third try succeeds, so r7 belongs in the file and
  // not among the unreadable ones.
  site.service.faults.add({ path: 'records/r7/export', status: 429, headers: { 'Retry-After': '1' }, times: 2 });
  site.service.faults.add({ path: 'records/r9/export', status: 200, body: '{"ok":false,"error":{"message":"会议9：没有纪要"}}' });
  const text = await exportedText(page);
  // Of the 12 recordings, r3, r5 and r9 can't be read, which leaves 9 and gives the 3 in the
  // status.
  expect(text.match(/会议\d+/g)).toHaveLength(9);
  expect(text).toContain('会议7。');
  const status = page.locator('.export-status');
  await expect(status).toHaveText('已导出，另有 3 条纪要暂时无法读取。');
  // JSON for all recordings comes from a single request. A body with nothing but a message counts
  // as a refusal despite its status 200, and the button then offers another try.
  site.service.faults.add({ path: 'auth/me/export', status: 200, body: '{"message":"今天已导出过"}', times: 1 });
  await page.getByRole('radio', { name: 'JSON' }).tap();
  await page.getByRole('button', { name: '开始导出' }).tap();
  await expect(status).toHaveText('今天已导出过');
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(status).toHaveText('导出完成，文件已开始下载。');
  await context.setOffline(true);
  for (const format of ['Markdown', 'JSON']) {
    await page.getByRole('radio', { name: format }).tap();
    // The name of the button depends on how the previous export ended, so both names are accepted.
    await page.getByRole('button', { name: /开始导出|重试/ }).tap();
    await expect(status).toHaveText('网络连接失败，请重试');
  }
  // A file that is finished after the sign-out would be found by the next user.
  await context.setOffline(false);
  const line = gate();
  site.service.faults.add({ path: 'records/*', until: line.opened });
  await page.getByRole('radio', { name: 'Markdown' }).tap();
  const asked: string[] = [];
  page.on('request', (request) => request.url().endsWith('/export') && asked.push(request.url()));
  await page.getByRole('button', { name: /开始导出|重试/ }).tap();
  // While no reply arrives, the page has four requests under way and starts no fifth. The same
  // count at the end of the test shows that the remaining eight recordings aren't asked for after
  // the sign-out.
  await expect.poll(() => asked.length).toBe(4);
  // `void` keeps `evaluate` from waiting for a promise that `logout` may return. The four replies
  // are still held at this point.
  await page.evaluate(() => void window.KestroAuth.logout());
  await expect(status).toHaveText('已退出登录，没有导出');
  line.open();
  await settle(page);
  expect(asked).toHaveLength(4);
});

test('an export makes no file if the session ends before all minutes have been read', async ({ page, person, site }) => {
  person.has({ title: '周会' }, { title: '例会' });
  await person.open();
  await openMe(page, 'dataset');
  const files: string[] = [];
  page.on('download', (file) => files.push(file.suggestedFilename()));
  const line = gate();
  // `hit` resolves when the page asks for r2, the second recording seeded above. r1 is answered
  // without delay, which gives the 1 / 2 below.
  const asked = site.service.faults.add({ path: 'records/r2/export', until: line.opened }).hit;
  await page.locator('[data-r="export"]').tap();
  await page.getByRole('radio', { name: 'Markdown' }).tap();
  await page.getByRole('button', { name: '开始导出' }).tap();
  await asked;
  await expect(page.locator('.export-status')).toHaveText('已读取 1 / 2 条');
  // The session ends between the two replies: r1 has been read and r2 is still held. The minutes
  // already read must not be turned into a file.
  site.service.store.endSessions(site.service.store.account(person.phone).user.id);
  line.open();
  await expect(page.locator('#kx-entry-gate')).toBeVisible();
  expect(files).toEqual([]);
});

test('chosen recordings are exported as JSON with their transcripts', async ({ page, person, site }) => {
  const transcript = '我们周五发布。'.repeat(40);
  person.has({ title: '周会', transcript }, { title: '例会', transcript });
  await person.open();
  await openMe(page, 'dataset');
  await page.locator('[data-r="export"]').tap();
  await page.getByRole('radio', { name: 'JSON' }).tap();
  await page.getByRole('radio', { name: '近 7 天' }).tap();
  // A full transcript comes from the recording's own address. When that request fails for r2,
  // title and duration still go into the file, but the transcript is left out and counted in the
  // status. JSON can't hold undefined, so that value below means a missing key.
  site.service.faults.add({ path: 'records/r2', status: 500 });
  const { records } = JSON.parse(await exportedText(page)) as { records: Recording[] };
  expect(records.map((record) => [record.title, record.duration_sec, record.transcript])).toEqual([['周会', 60, transcript], ['例会', 60, undefined]]);
  await expect(page.locator('.export-status')).toHaveText('已导出，另有 1 条录音全文暂时无法读取。');
  // Weekly meetings differ only by their dates.
  await page.getByRole('radio', { name: '单条录音' }).tap();
  // An array makes this check the number and the order of the options too.
  await expect(page.getByRole('option')).toHaveText([/^\s*周会 · \S+ \d\d:\d\d\s*$/, /^\s*例会 · /]);
});

test('starting an export again while it is running makes only one file', async ({ page, person, site }) => {
  person.has({ title: '周会' });
  await person.open();
  await openMe(page, 'dataset');
  const line = gate();
  // Only the first request is held. A second export, had one started, would get its reply at once
  // and make a file of its own.
  site.service.faults.add({ path: 'records/r1/export', until: line.opened, times: 1 });
  const files: string[] = [];
  page.on('download', (file) => files.push(file.suggestedFilename()));
  const sheet = page.getByRole('dialog', { name: '数据导出' });
  for (const time of ['once', 'again']) {
    await page.locator('[data-r="export"]').tap();
    await sheet.getByRole('button', { name: '开始导出' }).tap();
    // Closing the sheet doesn't stop the export, so the second tap on 开始导出 meets one that is still
    // running.
    if (time === 'once') await sheet.getByRole('button', { name: '关闭' }).tap();
  }
  line.open();
  await expect(sheet.getByText('导出完成，文件已开始下载。')).toBeVisible();
  await expect.poll(() => files.length).toBeGreaterThan(0);
  // The poll ends at the first file. The pause gives a second one time to appear, because the
  // check below looks just once.
  await settle(page);
  expect(files).toHaveLength(1);
});

test('vocabulary: a rejected word is removed, an unsent one is stored later, and words of other devices stay', async ({ page, person, site }) => {
  await person.open();
  await openMe(page, 'recset');
  await page.locator('[data-r="vocab"]').tap();
  const field = page.getByLabel('新术语');
  const add = async (word: string) => {
    await field.fill(word);
    await field.press('Enter');
  };
  // The first word is added with the button and the later ones with Enter, so both ways are
  // covered.
  await field.fill('灰度发布');
  await page.getByRole('button', { name: '添加', exact: true }).tap();
  await expect(page.locator('.vocab-terms')).toContainText('灰度发布');
  // Otherwise, the keyboard would close before the next word.
  await expect(field).toBeFocused();
  // A function, so that polls look at the shelf anew even if a save has put another object there.
  const stored = () => site.service.store.account(person.phone).shelves.vocab as { terms: string[]; packs: string[] };
  await expect.poll(() => stored().terms).toEqual(['灰度发布']);
  // Another device adds a word.
  stored().terms.push('埋点');
  // Switching a pack on also brings in the word from the other device. Showing it must not clear
  // the unfinished word in the field.
  await field.fill('没写完');
  await page.getByRole('switch', { name: /互联网/ }).tap();
  await expect(page.locator('.vocab-terms')).toContainText('埋点');
  await expect(field).toHaveValue('没写完');
  // A refusal with this code is final even though the status is 200: the word leaves the list and
  // returns to the field for correction. Sending it again later would just fail again.
  site.service.faults.add({ method: 'PUT', path: 'vocab', status: 200, body: '{"ok":false,"error":{"code":"BAD_TERM","message":"不行"}}' });
  await add('丢失');
  await expect(toast(page)).toHaveText('「丢失」保存失败，请重试');
  await expect(page.locator('.vocab-terms')).not.toContainText('丢失');
  expect(stored()).toMatchObject({ terms: ['灰度发布', '埋点'], packs: ['it'] });
  await expect(field).toHaveValue('丢失');
  // After a server error, words are stored later, even if the page is reloaded.
  site.service.faults.clear();
  site.service.faults.add({ method: 'PUT', path: 'vocab', status: 502 });
  for (const word of ['甲方', '乙方', '丙方']) await add(word);
  await expect(page.getByText('断网时会在联网后继续')).toBeVisible();
  site.service.faults.clear();
  await page.reload();
  // The words kept over the reload follow those already stored, in the order in which they were
  // typed.
  await expect.poll(() => stored().terms).toEqual(['灰度发布', '埋点', '甲方', '乙方', '丙方']);
  await openMe(page, 'recset');
  await page.locator('[data-r="vocab"]').tap();
  await expect(page.locator('.vocab-terms')).toContainText('丙方');
  const isSent = site.service.faults.add({ method: 'PUT', path: 'vocab', status: 502 }).hit;
  await add('不收的');
  await expect(page.getByText('断网时会在联网后继续')).toBeVisible();
  // The settings from which the vocabulary was opened are open again.
  await page.getByRole('button', { name: '返回' }).tap();
  await expect(page.getByRole('dialog', { name: '录音设置' })).toBeVisible();
  // Words are sent one request at a time: while the failed one is under way, the return of the network starts no other.
  await isSent;
  await settle(page);
  // The late rejection is shown outside the vocabulary too.
  site.service.faults.clear();
  site.service.faults.add({ method: 'PUT', path: 'vocab', status: 400, body: '{"ok":false,"error":{"code":"BAD_TERM","message":"不行"}}' });
  // The browser's `online` event makes the page send unsent words again, so the network needn't
  // really be cut here.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect(toast(page)).toHaveText('「不收的」保存失败，请重试');
});

test('vocabulary: words added offline in two open pages are all stored later, even after an incomplete reply', async ({
  page, person, site, context,
}) => {
  // Pages of one context share `localStorage` like two tabs, while each has its own memory. Unsent
  // words of one must therefore survive what the other stores.
  const other = await context.newPage();
  await person.signInOn(other);
  await person.open();
  await other.goto('/odalen/app/');
  const shelves = site.service.store.account(person.phone).shelves;
  shelves.vocab = { packs: ['it'], terms: ['埋点'] };
  for (const one of [page, other]) {
    await openMe(one, 'recset');
    await one.locator('[data-r="vocab"]').tap();
    await expect(one.locator('.vocab-terms')).toContainText('埋点');
  }
  await context.setOffline(true);
  for (const [one, word] of [[page, '灰度'], [other, '甲方']] as const) {
    await one.getByLabel('新术语').fill(word);
    await one.getByLabel('新术语').press('Enter');
    await expect(one.getByText('断网时会在联网后继续')).toBeVisible();
  }
  // These replies claim success but hold no vocabulary. Taking that for an empty one and saving it
  // would delete 埋点.
  site.service.faults.add({ method: 'GET', path: 'vocab', status: 200, body: '{"ok":true}', times: 4 });
  // The incomplete replies may use up the first attempts. Each round goes offline and back, which
  // makes both pages try again, and the short limit lets a failed round end soon.
  await expect(async () => {
    await context.setOffline(true);
    await context.setOffline(false);
    for (const one of [page, other]) await expect(one.getByText('断网时会在联网后继续')).toHaveCount(0, { timeout: 3000 });
  }).toPass();
  // The two pages send independently, so the order of their words isn't fixed.
  expect(shelves.vocab).toMatchObject({ packs: ['it'], terms: expect.arrayContaining(['埋点', '灰度', '甲方']) });

  // The unsent words of a closed page are stored by the other one.
  site.service.faults.add({ method: 'PUT', path: 'vocab', status: 502 });
  for (const [one, word] of [[page, '乙方'], [other, '丙方']] as const) {
    await one.getByLabel('新术语').fill(word);
    await one.getByLabel('新术语').press('Enter');
    await expect(one.getByText('断网时会在联网后继续')).toBeVisible();
  }
  await other.close();
  site.service.faults.clear();
  await page.reload();
  // `slice(3)` skips the three words checked above and leaves those added since. One of them was
  // typed in the page that is now closed.
  await expect.poll(() => (shelves.vocab as { terms: string[] }).terms.slice(3)).toEqual(['乙方', '丙方']);
});

test('dialogs that open by themselves ignore a tap that was meant for what they cover', async ({ page, person }) => {
  await person.putInShell();
  await page.addInitScript(() => {
    window.localUpdate.info = { needsUpdate: true, latest: '2.1.0' };
    // Touches a main button in the moment in which it appears.
    const touched = new Set<Element>();
    // The set limits this to one touch per button. Otherwise a later change of the document could
    // touch it again, after the time in which taps are ignored.
    new MutationObserver(() => {
      for (const button of document.querySelectorAll('[data-kx-overlay] .kx-cfm-btns .primary')) {
        if (touched.has(button)) continue;
        touched.add(button);
        // A click with `detail: 1` looks like one from a pointer; clicks made with the keyboard
        // have 0. That is why Enter below is accepted at once.
        for (const touch of [new PointerEvent('pointerdown', { bubbles: true }), new MouseEvent('click', { bubbles: true, detail: 1 })])
          button.dispatchEvent(touch);
      }
    }).observe(document, { childList: true, subtree: true });
  });
  await person.open('/odalen/app/?embed=android');
  await page.waitForFunction(() => window.odLegal);
  await page.evaluate(() => window.odLegal._show());
  await page.getByRole('button', { name: '稍后查看' }).press('Enter');
  await expect(page.getByRole('button', { name: '立即更新' })).toBeVisible();
});

test('an app update is offered on the list of recordings and installed; a failed download can be repeated', async ({ page, person }) => {
  // Installed before the app opens, so that its timers and dates follow the test's clock.
  await page.clock.install();
  // The update was postponed, and checked for, before the clock was set back.
  await page.addInitScript(() => {
    // 365 days of 86,400,000 ms ahead. Taken at their word, a postponement and a last check at
    // that time would hold back the offer for a year.
    const nextYear = String(Date.now() + 365 * 86_400_000);
    Object.assign(localStorage, { kx_ota_prompted: '2.1.0', kx_ota_snooze_until: nextYear, kx_last_update_check: nextYear });
  });
  await person.putInShell();
  // The page checks for updates soon after its start: the shell replies only when the user has left the list.
  await page.addInitScript(() => {
    // The shell's answer is a promise that stays open. Its resolver goes on `window`, where a
    // later `evaluate` can find it.
    window.localUpdate.info = new Promise((resolve) => Object.assign(window, { replyToCheck: resolve })) as object;
  });
  await person.open('/odalen/app/?embed=android');
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await page.evaluate(() => {
    (window as unknown as { replyToCheck(info: object): void }).replyToCheck({
      needsUpdate: true,
      current: '2.0.9',
      currentCode: 180,
      latest: '2.1.0',
      notes: 'v2.1.0：离线也能打开；更快',
      size: 18_600_000,
      date: '2026-05-01',
    });
    // Makes the simulated download fail until this is deleted below.
    window.localUpdate.breaksAt = 40;
  });
  // Runs the timers due in these three seconds, so the check that follows sees a page that has had
  // its chance to show the offer.
  await page.clock.runFor(3000);
  const offer = page.getByRole('dialog', { name: '发现新版本' });
  await expect(offer).toHaveCount(0);
  // On the list, the offer appears within a second: the clock stands until a search is open.
  await page.clock.pauseAt(await page.evaluate(() => Date.now() + 10_000));
  await page.locator('.phone-bottombar [data-proto-go="rec"]').tap();
  await page.locator('.kx-rl-find').tap();
  await page.getByLabel('搜索录音').fill('周');
  await page.clock.runFor(3000);
  await expect(offer).toHaveCount(0);
  await page.getByRole('button', { name: '取消' }).tap();
  await page.clock.resume();
  // The size is shown in units of 1,048,576 bytes: 18,600,000 / 1,048,576 = 17.74, hence 17.7 MB.
  await expect(offer).toContainText('版本 v2.1.0 · 当前 v2.0.9 · 17.7 MB · 2026-05-01');
  // A tap so soon after the dialog has opened by itself would be ignored.
  await offer.getByRole('button', { name: '立即更新' }).press('Enter');
  await expect(offer).toContainText('下载已中断，请检查网络后重试');
  await expect(offer.getByText('安装后桌面会新增 Odalen 图标')).toBeVisible();
  await page.evaluate(() => delete window.localUpdate.breaksAt);
  await offer.getByRole('button', { name: '重新下载' }).tap();
  await expect(offer.getByRole('button', { name: '立即安装并重启' })).toBeVisible();
  await expect.poll(() => page.evaluate(() => window.localUpdate.asked)).toEqual(['cancel', 'install']);
  await offer.getByRole('button', { name: '关闭' }).tap();
  await expect(offer).toHaveCount(0);

  // The installation ends the app, so it waits for the end of a recording.
  await record(page, 1);
  await page.evaluate(() => window.__kxOtaRunCheck());
  await offer.getByRole('button', { name: '立即更新' }).tap();
  await expect(toast(page)).toHaveText('录音结束后自动更新');
  // The list still ends with the first installation while the recording runs; the second entry may
  // appear only after it is done.
  expect(await page.evaluate(() => window.localUpdate.asked)).toEqual(['cancel', 'install']);
  await control(page, 'done').tap();
  await expect.poll(() => page.evaluate(() => window.localUpdate.asked)).toEqual(['cancel', 'install', 'install']);

  await page.evaluate(() => window.__kxOtaRunCheck());
  await offer.getByRole('button', { name: '立即更新' }).tap();
  await expect(offer).toContainText('下载中');
  // A tap beside the dialog doesn't cancel the download.
  await page.touchscreen.tap(195, 20);
  // That this button can still be tapped shows that the dialog stayed open. Closing it here,
  // unlike the tap beside it, does cancel.
  await offer.getByRole('button', { name: '关闭' }).tap();
  await expect(toast(page)).toHaveText('已取消下载');
});
