/*
 * Drives the app's minutes page through a browser and checks what leaves a recording: exported
 * files, translations and reports of content. A test first gives a person recordings, then opens
 * the app, acts as a user would and compares the page with the local service, whose store, log and
 * faults it can reach directly. Faults and gates decide when and how a request fails, so they have
 * to be in place before the tap that sends it. Downloads and requests are likewise awaited from
 * before the tap that causes them. Translated text is recognized by a prefix such as [en].
 */
import { readFile } from 'node:fs/promises';
import type { Download, Page } from '@playwright/test';
import type { Recording } from '../src/core/records/recording';
import { meeting } from './meeting';
import { expect, test } from './site';
import { gate, settle } from './timing';

// The minutes of a recording: exports, translations, and reports of content.

const open = async (page: Page, title: string) => {
  // The title has to match exactly, here and in the heading below. A recording that opens
  // translated, with a heading such as [en] 周会, therefore can't be opened through this helper; the
  // tests for those tap the list themselves.
  await page.locator('.phone-rec-list').getByText(title, { exact: true }).tap();
  // Waiting for the heading keeps the caller's next tap from landing on the list that is being
  // left.
  await expect(page.getByRole('heading', { level: 1, name: title, exact: true })).toBeVisible();
};
const tab = (page: Page, name: string) => page.getByRole('tab', { name }).tap();
const dialog = (page: Page) => page.locator('[data-kx-overlay="exportsheet"]');
/**
 * path() waits until the download has finished, so callers may pass a download that has only
 * begun. Reading a PDF as UTF-8 garbles its binary parts, but the hexadecimal digits that the
 * tests look for are plain ASCII and survive.
 */
const contentOf = async (download: Download) => readFile(await download.path(), 'utf8');
/**
 * Gives each character as four lower-case hexadecimal digits: 发布 becomes 53d15e03, and an A
 * becomes 0041 through the padding. Only the first UTF-16 unit of a character is used, so the
 * texts compared must stay within the Basic Multilingual Plane, as the Chinese ones here do.
 */
const asHex = (text: string) => [...text].map((letter) => letter.charCodeAt(0).toString(16).padStart(4, '0')).join('');

// Both places run the same steps. They differ in how the app is opened and in the toast that
// confirms the saved file.
for (const [place, saved] of [['a browser', '已保存'], ['the shell', '已保存到手机']] as const) {
  test(`in ${place}, minutes can be exported as PDF, Markdown and subtitles`, async ({ page, person }) => {
    person.has({ ...meeting(3000), id: 'a', title: '周会 3/4', duration_sec: 60 });
    await (place === 'the shell' ? person.openInShell() : person.open());
    await open(page, '周会 3/4');
    // Makes one file from the open minutes and leaves the sheet closed again, so that calls can
    // follow one another. The result is the download, whose name and content the caller checks.
    const made = async (format: string, ...more: string[]) => {
      await page.getByRole('button', { name: '导出' }).tap();
      await page.getByRole('radio', { name: format, exact: true }).tap();
      // A tap toggles a checkbox, so the extra sections must be ones that are off when the sheet
      // opens, like the full transcript. Naming one that is already on would take it out of the
      // file.
      for (const section of more) await page.getByRole('checkbox', { name: section }).tap();
      await page.getByRole('button', { name: '导出并分享' }).tap();
      // Listening starts before the tap on 保存, because a download that began earlier than the
      // listener would go unnoticed and the wait would time out.
      const download = page.waitForEvent('download');
      await page.getByRole('button', { name: '保存' }).tap();
      await expect(page.locator('#kx-toast')).toContainText(saved);
      // The sheet has to be gone before the next call, which taps the export button on the page
      // beneath it.
      await expect(dialog(page)).toHaveCount(0);
      return download;
    };
    const pdf = await made('PDF');
    // The space and the slash of 周会 3/4 each become an underscore. A slash left in the name would
    // read as a folder.
    expect(pdf.suggestedFilename()).toBe('周会_3_4.pdf');
    // The text in the PDF is written as character codes, so the sentence is searched for in that
    // form and not as Chinese letters.
    expect(await contentOf(pdf)).toContain(asHex('发布日期推到下周一'));
    const markdown = await contentOf(await made('Markdown', '全文转写'));
    expect(markdown).toContain('会议确认了新版本的进度');
    // The exact count shows that a long transcript reaches the file whole: one cut off after some
    // number of segments would contain the sentence fewer than 500 times.
    expect(markdown.match(/弱网下会重复提交，测试那边已经能稳定复现了。/g)).toHaveLength(500);
    // One whole subtitle block is compared: its number, its time span and its text. The second
    // segment runs from 2.4 to 4.6 seconds, and SRT puts a comma before the milliseconds.
    expect(await contentOf(await made('SRT 字幕'))).toContain('2\n00:00:02,400 --> 00:00:04,600\n弱网下会重复提交，测试那边已经能稳定复现了。\n');
  });
}

test('tapping "export" twice while its sheet is still loading opens one sheet', async ({ page, person }) => {
  person.has({ ...meeting(5), title: '会' });
  const line = gate();
  // Holds back the script of the sheet until the gate opens. The route must exist before the first
  // tap, or the script could arrive between the two taps and the second would meet a finished
  // sheet.
  await page.route(/export-sheet-[^/]*\.js/, (route) => line.opened.then(() => route.continue()));
  await person.open();
  await open(page, '会');
  for (let tap = 0; tap < 2; tap++) await page.getByRole('button', { name: '导出' }).tap();
  line.open();
  await expect(dialog(page)).toBeVisible();
  // One Escape closes one sheet. If the second tap had opened another, it would still be counted
  // below.
  await page.keyboard.press('Escape');
  await expect(dialog(page)).toHaveCount(0);
});

test('a failed export shows the reason and can be retried; so can saving a file that the phone has refused', async ({
  page, person, site,
}) => {
  person.has({ ...meeting(5), title: '会' });
  await person.openInShell();
  await open(page, '会');
  // Three different failures are queued for the same path, each for one request, and they are used
  // up in the order in which they were added: a web page instead of JSON although the status is
  // 200, a refusal with a reason of its own, and a plain 503. The alerts below are expected in
  // this order.
  site.service.faults.add({ path: 'records/r1/export', status: 200, body: '<p>登录此网络', headers: { 'Content-Type': 'text/html' }, times: 1 });
  site.service.faults.add({ path: 'records/r1/export', status: 200, body: '{"ok":false,"error":{"message":"纪要还没整理好"}}', times: 1 });
  site.service.faults.add({ path: 'records/r1/export', status: 503, times: 1 });
  await page.getByRole('button', { name: '导出' }).tap();
  // These three sections are on at first, so tapping them leaves nothing selected. The export is
  // then refused before a request is sent, which keeps all three faults for the attempts that
  // follow.
  for (const section of ['概览', '待办清单', '章节速览']) await page.getByRole('checkbox', { name: section }).tap();
  // On a low screen, the message would be behind the button.
  await page.setViewportSize({ width: 390, height: 350 });
  // With the body scrolled to its top, a message placed at its end would be out of sight.
  await page.locator('.sheet-body').evaluate((body) => body.scrollTo(0, 0));
  const button = page.getByRole('button', { name: '导出并分享' });
  await button.tap();
  await expect(dialog(page).getByRole('alert')).toHaveText('请至少勾选一个内容块');
  // The smaller y is the higher position, so the alert has to begin above the button that was
  // tapped.
  expect((await dialog(page).getByRole('alert').boundingBox())!.y).toBeLessThan((await button.boundingBox())!.y);
  await page.getByRole('checkbox', { name: '待办清单' }).tap();
  await button.tap();
  // The HTML reply counts as an unstable network, since it can't be read as an answer of the
  // service. The next alert, by contrast, repeats the service's own words.
  await expect(dialog(page).getByRole('alert')).toHaveText('网络不稳，导出没成功，请重试');
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(dialog(page).getByRole('alert')).toHaveText('纪要还没整理好');
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(dialog(page).getByRole('alert')).toHaveText('服务暂时不可用（503），请重试');
  // The service refuses the access token before it expires by the phone's clock: the export has to renew it.
  site.service.store.expireAccess(person.phone);
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(dialog(page)).toContainText('会.pdf');
  // Makes exactly one save fail: the replacement puts the original function back before it
  // rejects, so the second tap on 保存 reaches the real one. That tap needs no new export, for the
  // sheet keeps the finished file after the failure.
  await page.evaluate(() => {
    const shell = window.Capacitor!.Plugins!.KestroNative!;
    const { saveFile } = shell;
    shell.saveFile = () => {
      shell.saveFile = saveFile;
      return Promise.reject(new Error('no room'));
    };
  });
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(dialog(page).getByRole('alert')).toContainText('没能保存');
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.locator('#kx-toast')).toContainText('已保存到手机「会.pdf」');
});

test('a long export is made in the background, and can be downloaded from the messages after a reload', async ({ page, person, site }) => {
  // Two hours of duration with only 50 segments: the recording counts as long although its
  // transcript is short.
  person.has({ ...meeting(50), id: 'long', title: '长会', duration_sec: 7200 });
  await person.open();
  await open(page, '长会');
  await page.getByRole('button', { name: '导出' }).tap();
  await page.getByRole('button', { name: '导出并分享' }).tap();
  await expect(dialog(page)).toContainText('正在生成 PDF…');
  // Waits for the service and not for the page, so the reload comes when the job has ended there.
  // The comparison also demands that there is exactly one job.
  await expect.poll(() => site.service.store.account(person.phone).shelves.exports).toMatchObject([{ state: 'done' }]);
  await page.reload();
  // Listens first and taps second, as the download may begin at once. Only the newest of the
  // matching messages is tapped.
  const pickUp = async () => {
    const download = page.waitForEvent('download');
    await page.locator('.kx-msg-item', { hasText: '取件' }).first().tap();
    return download;
  };
  // The reload has left the minutes; the button for the messages is reached from this page.
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  await page.getByRole('button', { name: '消息' }).first().tap();
  const download = await pickUp();
  expect(download.suggestedFilename()).toBe('长会.pdf');
  expect(await contentOf(download)).toContain(asHex('会议确认了新版本的进度'));
  await expect(page.locator('#kx-toast')).toHaveText('已下载 PDF');

  // The address of the file has expired: a tap on the message has the file made again.
  const [job] = site.service.store.account(person.phone).shelves.exports as { file: string }[];
  job!.file = 'other';
  await page.locator('.kx-msg-item', { hasText: '取件' }).tap();
  await expect(page.locator('#kx-toast')).toHaveText('已刷新导出 · 完成后重新通知取件');

  // An address outside the service is never requested.
  const messages = site.service.store.account(person.phone).shelves.notifications as { payload?: object }[];
  // The oldest one, for the new file may have been announced by now.
  messages.filter(({ payload }) => payload).at(-1)!.payload = { url: '//elsewhere.example/x.pdf', filename: 'x.pdf' };
  // Closing the messages and opening them again gives the page a chance to take in the address
  // that was just changed in the service's store.
  await page.getByRole('button', { name: '关闭' }).tap();
  await page.getByRole('button', { name: '消息' }).first().tap();
  // An address that begins with two slashes keeps the page's scheme but names another host.
  // Recording starts before the tap, so even a request that fails would be listed.
  const requested: string[] = [];
  page.on('request', (request) => requested.push(request.url()));
  // The last row on the page is the oldest message, the one whose address was changed above.
  await page.locator('.kx-msg-item', { hasText: '取件' }).last().tap();
  // The toast has to come first: only then has the tap been dealt with, and an empty list of
  // requests means something.
  await expect(page.locator('#kx-toast')).toHaveText('下载失败，请稍后重试');
  expect(requested.filter((url) => url.includes('elsewhere'))).toEqual([]);
});

test('a tap on the message of a failed export starts it again; if that is refused, the recording opens', async ({ page, person, site }) => {
  person.has({ ...meeting(5), id: 'long', title: '长会', duration_sec: 7200 });
  const { shelves } = site.service.store.account(person.phone);
  // Builds the message of a failed export. It names the job to be started again and the recording
  // to open if that doesn't work.
  const failed = (id: string, job_id: string) => ({
    id,
    category: 'export_failed',
    title: id,
    created_at: new Date().toISOString(),
    read_at: null,
    payload: { job_id, record_id: 'long' },
  });
  shelves.exports = [{ id: 'job', record_id: 'long', sections: 'summary', state: 'failed', since: 0 }];
  // The first message belongs to the job stored above. The second names a job that the service
  // doesn't have, so its retry is bound to be refused.
  shelves.notifications = [failed('one', 'job'), failed('two', 'unknown')];
  await person.open();
  await page.getByRole('button', { name: '消息' }).first().tap();
  await page.locator('[data-id="one"]').tap();
  await expect(page.locator('[data-id="one"]')).toContainText('生成中');
  // A second tap while the export is being made must not start it once more. The log is checked
  // for this at the end, where a single retry of the job may appear.
  await page.locator('[data-id="one"]').tap();
  await page.locator('[data-id="two"]').tap();
  await expect(page.locator('#kx-toast')).toHaveText('没能重新发起，请到纪要页重新导出');
  // The messages may still cover the minutes and hide them from the accessibility tree. So hidden
  // headings count too, and it is enough that the heading exists.
  await expect(page.getByRole('heading', { level: 1, name: '长会', includeHidden: true })).toBeAttached();
  expect(site.service.log.filter(({ path }) => path === 'exports/job/retry')).toHaveLength(1);
});

test('a recording can be shown in English, with its exports and search, and in Chinese again without a difference', async ({
  page, person, site,
}) => {
  // Kept in a variable because its metadata is spread separately below: a plain metadata property
  // would replace all that the meeting brings along, instead of adding the audio path to it.
  const record = meeting(20);
  person.has(
    { ...record, id: 'a', title: '周会', metadata: { ...record.metadata, audio_path: 'a' } },
    { id: 'b', title: '乙会', summary: '乙会的纪要。' },
  );
  await person.open();
  await open(page, '周会');
  // The chapter rows have to be there before the text is taken as the standard for the comparison
  // at the end; text captured too early would differ later for the wrong reason.
  await expect(page.locator('[data-zdt-chrows] li')).toHaveCount(7);
  const body = page.locator('.kx-zdt-scr');
  const before = await body.innerText();
  // The button's name contains the current language, so passing the wrong starting language fails
  // here and not somewhere later.
  const choose = async (from: string, to: string) => {
    await page.getByRole('button', { name: `显示语言：${from}` }).tap();
    await page.locator('.kx-lsrow', { hasText: to }).tap();
  };
  // The service refuses to store the choice once. The page has to switch to English all the same,
  // as the translation itself isn't affected.
  site.service.faults.add({ path: 'records/a/view-lang', status: 500, times: 1 });
  await choose('中文', 'English');
  await expect(page.getByText('已切换至 English')).toBeVisible();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('[en] 周会');
  await expect(body).toContainText('[en] 会议确认了');
  await expect(body).toContainText('[en] 先修弱网重复提交');
  await expect(page.locator('[data-zdt-chrows]')).toContainText('[en] 我们先看一下');
  await expect(page.locator('.kx-mindmap-svg title').last()).toHaveText('[en] 新版本进度与发布安排');
  // Screen readers choose their voice by this attribute.
  for (const translated of ['[data-zttodo] .t', '[data-zdt-chrows] .t', '.kx-mindmap-svg']) {
    await expect(page.locator(translated).first()).toHaveAttribute('lang', 'en');
  }

  // The service writes files in the language that it has stored: the choice, which it has refused, is sent again before.
  const make = async () => {
    // Leaves the sheet open with the finished file. The caller has to save the file or press
    // Escape before making another.
    await page.getByRole('button', { name: '导出' }).tap();
    await page.getByRole('radio', { name: 'Markdown' }).tap();
    await page.getByRole('button', { name: '导出并分享' }).tap();
    await expect(page.getByRole('button', { name: '保存' })).toBeVisible();
  };
  // Refused again: a toast warns that the file may be in the other language.
  site.service.faults.add({ path: 'records/a/view-lang', status: 500, times: 1 });
  // This export uses up the second refusal, so its file may be in Chinese. The export after it
  // finds no fault left: the choice is stored first, and the file comes out in English.
  await make();
  await expect(page.locator('#kx-toast')).toHaveText('显示语言没能同步，文件可能是原来的语言');
  await page.keyboard.press('Escape');
  await make();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '保存' }).tap();
  expect(await contentOf(await download)).toContain('[en] 会议确认了');

  // A sentence of the minutes leads to its source in the transcript, which is searched in both languages.
  await page.getByRole('button', { name: '查看原文' }).nth(1).tap();
  await page.locator('[data-zdt="tracesrc"]').tap();
  await expect(page.locator('[aria-current]')).toHaveText('弱网下会重复提交，测试那边已经能稳定复现了。');
  await expect(page.locator('[aria-current] + .kx-tx-tr')).toHaveText('[en] 弱网下会重复提交，测试那边已经能稳定复现了。');
  // The prefix occurs in translations only, and there in lower case. Three hits therefore show
  // that the translated text is searched too and that case doesn't matter.
  await page.getByPlaceholder('搜索转写').fill('[EN] 可以');
  await expect(page.getByText('3条')).toBeVisible();

  // The choice holds for this recording only.
  const back = page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' });
  await back.tap();
  await open(page, '乙会');
  await expect(body).toContainText('乙会的纪要。');
  await expect(body).not.toContainText('[en]');
  await back.tap();

  await page.reload();
  // Matches part of the text, unlike the helper, because the title may carry the prefix of its
  // translation by now.
  await page.locator('.phone-rec-list').getByText('周会').tap();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('[en] 周会');
  await choose('English', '中文');
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('周会');
  // The heading changes back first, and the rest may follow a little later, hence the polling. The
  // whole visible text must equal the earlier one, so a single leftover translation fails the
  // test.
  await expect.poll(() => body.innerText()).toBe(before);
  // Chinese is stored as a choice of its own. Otherwise the next visit would bring back the
  // English that was stored before.
  await expect.poll(() => site.service.shownRecords(person.phone)[0]!.metadata!.view_lang).toBe('zh');
});

test('minutes that are generated again are also translated again', async ({ page, person, site }) => {
  const translations = { en: { title: 'Weekly', summary: 'Old minutes.' } };
  // The stored language is English and a translation is at hand, so the minutes open in English
  // without a choice by the user.
  person.has({ id: 'a', title: '周会', summary: '旧的纪要。', transcript: '旧的话。', metadata: { view_lang: 'en', translations } });
  await person.open();
  await page.locator('.phone-rec-list').getByText('周会').tap();
  const summary = page.locator('.z-para').first();
  await expect(summary).toContainText('Old minutes.');
  // Changes what the service will deliver when the minutes are generated again; the page goes on
  // showing the old ones until then. The new summary is made from this transcript, as the expected
  // text shows.
  site.service.store.account(person.phone).records[0]!.final.transcript = '新的话。';
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '重试生成' }).tap();
  await expect(summary).toContainText('[en] 新的话。');

  // With another template, the recording still carries the translation of earlier minutes until the new one has been made.
  site.service.faults.add({ path: 'records/a/translate', delayMs: 500 });
  // Two rounds, because the second starts from a translation that was itself made in the first.
  // Showing 第三份纪要 again in the second round would be the mistake to catch.
  for (const [template, text] of [['课堂笔记', '第三份纪要。'], ['客户拜访', '第四份纪要。']] as const) {
    site.service.store.account(person.phone).records[0]!.final.summary = text;
    await page.getByRole('button', { name: /模板$/ }).tap();
    await page.getByRole('radio', { name: template }).tap();
    await page.getByRole('button', { name: '应用模板' }).tap();
    await expect(summary).toContainText(`[en] ${text}`);
  }
});

test('after a failed translation, the recording is shown in Chinese again, and no second request follows', async ({
  page, person, site,
}) => {
  person.has({ ...meeting(5), id: 'a', title: '周会' });
  await person.open();
  await open(page, '周会');
  // The fault has no limit, so a second request would fail like the first and change nothing on
  // the page. Only the list of requests can reveal it.
  site.service.faults.add({ path: 'records/a/translate', status: 500, delayMs: 300 });
  const requests: string[] = [];
  // The request for the transcript ends in transcript-translate and isn't counted here.
  page.on('request', (request) => request.url().endsWith('/records/a/translate') && requests.push(request.method()));
  await page.getByRole('button', { name: '显示语言：中文' }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  await expect(page.getByText('翻译失败，已恢复中文')).toBeVisible();
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('周会');
  await expect(page.getByRole('button', { name: '显示语言：中文' })).toBeVisible();
  // Gives a late second request time to be sent before the list is compared.
  await settle(page);
  expect(requests).toEqual(['POST']);
});

test('a long transcript may take two minutes to translate', async ({ page, person }) => {
  person.has({ ...meeting(5), id: 'a', title: '周会' });
  await person.open();
  await open(page, '周会');
  const line = gate();
  await page.route('**/transcript-translate', (route) => line.opened.then(() => route.continue()));
  // Installed before the translation is asked for, so that a time limit set by the page for this
  // request runs on the simulated clock.
  await page.clock.install();
  const asked = page.waitForRequest('**/transcript-translate');
  await page.getByRole('button', { name: '显示语言：中文' }).tap();
  await page.locator('.kx-lsrow', { hasText: 'English' }).tap();
  await asked;
  // A reply that is still arriving when the clock jumps would count as stalled.
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('[en] 周会');
  // 120,000 ms are two minutes, and timers that fall due within them fire. A shorter time limit
  // would end the request here, before the gate lets the answer through.
  await page.clock.runFor(120_000);
  line.open();
  await expect(page.getByText('已切换至 English')).toBeVisible();
});

test('if the transcript of a foreign recording cannot be translated, its minutes are shown in the original too', async ({
  page, person, site,
}) => {
  // The speech is English while the summary is Chinese. The original is thus a mixture, which is
  // why the message speaks of 原文 and not of Chinese.
  const segments = [{ text: 'We ship next Monday.', speaker: 'A', start_sec: 0 }];
  person.has(
    { id: 'a', title: 'Weekly', summary: '下周一发布。', transcript: segments[0]!.text, segments },
    { id: 'b', title: '乙会', summary: '乙会的纪要。' },
  );
  await person.open();
  await open(page, 'Weekly');
  site.service.faults.add({ path: 'records/a/transcript-translate', status: 500, delayMs: 500 });
  const choose = async (language: string) => {
    await page.getByRole('button', { name: '显示语言：中文' }).tap();
    await page.locator('.kx-lsrow', { hasText: language }).tap();
  };
  await choose('日本語');
  await expect(page.getByText('翻译失败，已恢复原文')).toBeVisible();
  await expect(page.getByRole('button', { name: '显示语言：中文' })).toBeVisible();
  await expect(page.locator('.z-para')).toContainText('下周一发布。');
  // A bracket would begin the prefix of a translation.
  await expect(page.locator('.z-para')).not.toContainText('[');
  // The failed choice must not stay with the service either, or the recording would open in
  // Japanese next time.
  await expect.poll(() => site.service.shownRecords(person.phone).find(({ id }) => id === 'a')!.metadata?.view_lang).toBeUndefined();

  // The end of a translation isn't reported while another recording is open.
  site.service.faults.clear();
  const line = gate();
  await page.route('**/transcript-translate', (route) => line.opened.then(() => route.continue()));
  await choose('日本語');
  // Waiting starts while the gate is still closed, so the response can't slip by while the other
  // recording is being opened.
  const translated = page.waitForResponse(/transcript-translate/);
  await page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
  await open(page, '乙会');
  line.open();
  // The end of the translation has to have reached the page before the absence of its message
  // proves anything.
  await (await translated).finished();
  await settle(page);
  await expect(page.getByText('已切换至')).toHaveCount(0);
});

for (const [only, content, where] of [
  ['a transcript', { transcript: '第一段话\n第二段话' }, '转写'],
  ['todos', { todos: [{ title: '写周报' }] }, '纪要'],
] as [string, Partial<Recording>, string][]) {
  test(`a recording that has only ${only} can be switched from English back to Chinese`, async ({ page, person }) => {
    // No translation is stored, so opening the recording already makes the page ask for one. With
    // no summary, or no transcript, one half of that work has nothing to translate.
    person.has({ id: 'a', title: '会', ...content, metadata: { view_lang: 'en' } });
    await person.open();
    await page.locator('.phone-rec-list').getByText('会', { exact: true }).tap();
    const title = page.getByRole('heading', { level: 1 });
    await expect(title).toHaveText('[en] 会');
    await tab(page, where);
    await page.getByRole('button', { name: '显示语言：English' }).tap();
    await page.locator('.kx-lsrow', { hasText: '中文' }).tap();
    await expect(title).toHaveText('会');
  });
}

test('a report of content is sent once with its reason; if it fails after the sheet was closed, a toast says so', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '会', summary: '好' });
  await person.open();
  await open(page, '会');
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '举报内容' }).tap();
  await page.getByRole('radio', { name: '不实信息' }).tap();
  await page.getByLabel('补充说明').fill(' 数字不对 ');
  site.service.faults.add({ path: 'reports', status: 500, times: 1 });
  await page.getByRole('button', { name: '提交举报' }).tap();
  await expect(page.getByText('提交没成功，请检查网络后重试')).toBeVisible();
  await page.getByRole('button', { name: '重新提交' }).tap();
  // Focus moves to the confirmation, so that a screen reader announces it.
  await expect(page.getByRole('dialog', { name: '举报已提交' })).toBeFocused();
  await page.getByRole('button', { name: '完成' }).tap();
  await expect(page.getByText('举报已提交').last()).toBeVisible();
  // Exactly one report is stored, although it took two attempts. The chosen reason comes first in
  // brackets, and the note follows without the spaces around it: 【不实信息】数字不对.
  expect(site.service.store.account(person.phone).shelves.reports).toEqual([{ ref_id: 'a', reason: '【不实信息】数字不对', scene: 'record' }]);

  // The sheet is closed before the service refuses the report.
  const line = gate();
  // The fault waits for the gate, which leaves time to close the sheet while the report is still
  // on its way.
  site.service.faults.add({ path: 'reports', status: 500, until: line.opened });
  await page.getByRole('button', { name: '更多' }).tap();
  await page.getByRole('button', { name: '举报内容' }).last().tap();
  await page.getByRole('button', { name: '提交举报' }).tap();
  await page.keyboard.press('Escape');
  line.open();
  await expect(page.locator('#kx-toast')).toContainText('提交没成功');
});

test('an archived conversation shows its agreements and todos, and its text in both languages', async ({ page, person }) => {
  person.has({
    id: 't',
    title: '和供应商的对话',
    summary: '对方同意周五前交付 3 件样品。\n'.repeat(20),
    decisions: ['周五交付'],
    todos: [{ title: '寄出地址', owner: '我' }, { title: '选样品' }, { title: '订展位' }],
    segments: [
      { text: '周五可以吗？', trans: 'Is Friday OK?', dir: 'me', speaker: '我', start_sec: 1 },
      { text: 'Yes, three samples.', trans: '可以，三件样品。', dir: 'them', speaker: '?', start_sec: 5 },
      { text: 'Bye', dir: 'them' },
    ],
    metadata: { source: 'conversation', todo_status: { 1: 'done', 2: 'deleted' } },
  });
  await person.open();
  await page.evaluate(async () => {
    // Awaited, because the page opened next shows the active recording.
    await window.__kx_app.setActive('t');
    window.__kxNavigateTo('summary');
  });
  const body = page.locator('.kx-zdt-scr');
  await expect(body).toContainText('双方共识');
  await expect(body.locator('section').last().getByRole('listitem')).toHaveText([/^\s*我 · 寄出地址\s*$/, /^\s*已完成\s*选样品\s*$/]);
  await tab(page, '对话原文');
  // The side comes from dir and not from the speaker, whose name is a question mark in the second
  // segment. The third has no start and shows no time. The s flag lets the dots match across line
  // breaks.
  await expect(page.locator('.z-bub')).toHaveText([/我 · 00:01.*周五可以吗？.*Is Friday OK/s, /对方 · 00:05/, /对方/]);
  await page.getByRole('button', { name: '仅看译文' }).tap();
  await expect(body).not.toContainText('周五可以吗？');
  // The last segment has no translation, so its original stays visible; hiding it would leave a
  // gap in the conversation.
  await expect(body).toContainText('Bye');
  await tab(page, '问答');
  const suggestion = page.getByRole('button', { name: '谈成了什么？' });
  await suggestion.tap();
  // The tap only fills in the question, in a longer wording than the button's. It is sent
  // separately.
  await expect(page.getByPlaceholder('问这段录音…')).toHaveValue('这场对话谈成了什么？');
  await page.getByRole('button', { name: '发送' }).tap();
  // The answer is complete once the row is no longer busy; the suggestions are looked for after
  // that.
  await expect(page.locator('.kx-zchat-row.ai')).toHaveAttribute('aria-busy', 'false');
  await expect(suggestion).toBeInViewport();
  // An open keyboard leaves no room for it.
  await page.setViewportSize({ width: 390, height: 500 });
  await expect(suggestion).not.toBeInViewport();
});
