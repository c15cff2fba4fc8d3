/*
 * Drives the legacy surfaces for recordings in a browser: home blocks, the long page, the short
 * list, cards, progress and import. Typically, a test gives the person recordings, opens the app
 * and calls `showLegacy`, because these surfaces are hidden otherwise. `site.service.faults`
 * decides which requests fail, wait or get no reply; a fault has to be added before the action
 * that it is meant to hit. The checks read the page and, for saved data, the service's store. The
 * last test turns this round: surfaces that stay hidden must not ask for anything.
 */
import { readdirSync, readFileSync } from 'node:fs';
import type { Locator, Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { meeting } from './meeting';
import { showLegacy } from './legacy';
import { expect, test } from './site';
import { gate, settle } from './timing';
import { drag } from './touch';

/** Paths of the service that only legacy surfaces use. */
const LEGACY_PATHS = /\/(conflicts|weekly-digest|threads|time-travel|graph(\/\w+)?|cross-runs|cross-batch|multi-runs|speakers)(\/stream)?$/;

/** The last short message. Its text stays in the element after it has disappeared. */
const toast = (page: Page) => page.locator('#kx-toast');

test('the home blocks show urgent todos, and an error in place of what failed to load', async ({ page, person, site }) => {
  person.has({ title: '周会', todos: [{ title: '发报价', risk_level: 'L2' }, { title: '订会议室' }, { title: '整理' }] });
  site.service.faults.add({ path: 'aggregates/weekly-digest', status: 500 });
  await person.open();
  await showLegacy(page, 'kx-home');
  const todos = page.locator('#kx-home-todo');
  await expect(todos).toContainText('共 3 条');
  await expect(page.locator('#kx-home-memory')).toContainText('记忆加载失败');
  await todos.getByRole('button', { name: '发报价' }).click();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('周会');
});

// These tests share one start: recording `a` is open, and `b` and `c` follow it in order of age.
// The swipe test depends on that order, and faults and routes name the ids `a` and `c`, so neither
// can be changed here alone.
test.describe('one recording', () => {
  test.beforeEach(async ({ page, person, site }) => {
    const record = meeting(20, { id: 'a' });
    // The entries that `meeting` puts into `metadata` are kept. The added `audio_path` is also
    // what the note test expects to find untouched after saving.
    person.has(
      { ...record, metadata: { ...record.metadata, audio_path: 'audio' } },
      { id: 'b', title: '乙会', created_at: '2020-01-01' },
      { id: 'c', title: '丙会', created_at: '2019-01-01' },
    );
    // 48 seconds of 8000 samples with two bytes each make 768,000 bytes, or 750 KB of 1024 bytes.
    // The offline test waits for that size, so another length or rate here needs another number
    // there.
    site.service.store.saveAudio('a', 'audio/wav', silence(48, 8000));
    await person.open();
    await page.locator('.phone-rec-list').getByText('新版本进度与发布安排').tap();
  });

  test('on the long page, a recording can be pinned and renamed, and a note survives a failed save', async ({ page, person, site }) => {
    await showLegacy(page, 'kx-minutes');
    const minutes = page.locator('#kx-minutes');
    // Names match by substring, so '置顶' would find the button '已置顶' as well. The check after the
    // tap therefore asks for the longer name, which matched nothing before.
    await minutes.getByRole('button', { name: '置顶' }).tap();
    await expect(minutes.getByRole('button', { name: '已置顶' })).toBeVisible();

    const note = minutes.getByLabel('我的备注');
    await note.fill('问一下预算');
    // `times: 1` uses up the fault on the first save, so the second tap on the same button
    // succeeds with nothing else changed.
    site.service.faults.add({ path: 'records/a', method: 'PATCH', status: 500, times: 1 });
    await minutes.getByRole('button', { name: '保存备注' }).tap();
    await expect(toast(page)).toHaveText('保存失败');
    // The text has to outlive the failure, since the second save sends what the field still holds.
    await expect(note).toHaveValue('问一下预算');
    await minutes.getByRole('button', { name: '保存备注' }).tap();
    await expect(toast(page)).toHaveText('备注已保存');
    // Saving the note must not overwrite the other metadata.
    expect(site.service.store.account(person.phone).records[0]!.final.metadata).toMatchObject({
      user_note: '问一下预算',
      pinned: true,
      audio_path: 'audio',
    });

    await minutes.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '编辑转写' }).tap();
    await page.getByLabel('标题').fill('改过的名字');
    // Without `exact`, '保存' could also match '保存备注' on the page behind, and an ambiguous locator
    // refuses to act.
    await page.getByRole('button', { name: '保存', exact: true }).tap();
    await expect(minutes.getByRole('heading', { name: '改过的名字' })).toBeVisible();
  });

  test('a speaker can be renamed; a name that failed to save stays in its field', async ({ page, site }) => {
    await showLegacy(page, 'kx-rec-insights');
    const voices = page.locator('#kx-rec-insights');
    const name = voices.getByLabel('说话人名称');
    site.service.faults.add({ path: 'records/a/speakers', method: 'PUT', status: 500, times: 1 });
    // The name can occur more than once in the transcript, hence `first()`.
    await voices.getByTitle('点击改名').first().tap();
    await name.fill('小林');
    await page.keyboard.press('Enter');
    await expect(page.getByRole('dialog')).toContainText('网络');
    // Escape may close only the error dialog. If it also cancelled the edit behind it, the next
    // check would not find the typed name.
    await page.keyboard.press('Escape');
    await expect(name).toHaveValue('小林');
    // `name.press` focuses the field first, whereas `page.keyboard` would type at whatever has the
    // focus after the dialog.
    await name.press('Enter');
    await expect(voices.getByRole('button', { name: '小林' }).first()).toBeVisible();
  });

  test('a swipe opens the next recording, without the note that was typed for the previous one', async ({ page, site }) => {
    await showLegacy(page, 'kx-minutes');
    const minutes = page.locator('#kx-minutes');
    const title = minutes.locator('.kx-sm-hero h2');
    const note = minutes.getByLabel('我的备注');
    // Moves a finger sideways through the middle of an element. A negative `by` goes left, to the
    // next older recording; a positive one goes right. The box is measured after scrolling,
    // because the finger is placed by coordinates in the window.
    const swipe = async (on: Locator, by: number) => {
      await on.scrollIntoViewIfNeeded();
      const { y, height } = (await on.boundingBox())!;
      await drag(page, [200, y + height / 2], [200 + by, y + height / 2]);
    };
    await expect(title).toHaveText('新版本进度与发布安排');
    await note.fill('只说这一场');
    // There is no newer recording to swipe to, and a swipe on the slider only moves playback.
    await swipe(title, 150);
    // This is the same distance that opens 乙会 further down, so only the place of the swipe makes
    // the difference.
    await swipe(minutes.locator('.z-pgt'), -150);
    await expect(title).toHaveText('新版本进度与发布安排');
    await swipe(title, -150);
    await expect(title).toHaveText('乙会');
    // The note was never saved. If it stayed in the field, a save would now attach it to the wrong
    // recording.
    await expect(note).toHaveValue('');

    // Without `times`, the fault also hits repeated attempts. The recording that is already open
    // has to stay when the next one can't be opened.
    site.service.faults.add({ path: 'records/c', status: 500 });
    await swipe(title, -150);
    await expect(toast(page)).toContainText('打开失败');
    await expect(title).toHaveText('乙会');
  });

  test('audio that was stored on the device is played without the service, and deleted on sign-out', async ({ page, site }) => {
    // Both containers are needed: the bar that stores the audio, and the page whose player uses
    // it.
    await showLegacy(page, 'kx-offline-audio', 'kx-minutes');
    const bar = page.locator('#kx-offline-audio');
    site.service.faults.add({ path: 'agent/audio/a', status: 404, times: 1 });
    await bar.getByRole('button', { name: '离线缓存' }).tap();
    await expect(bar).toContainText('缓存失败：HTTP 404');
    await bar.getByRole('button', { name: '重试' }).tap();
    await expect(bar).toContainText('750 KB');
    // From here on, requests for the audio get no reply, so playback can come only from the copy
    // on the device.
    site.service.faults.add({ path: 'agent/audio/a', drop: 'request' });
    await page.locator('#kx-minutes').getByRole('button', { name: '播放', exact: true }).tap();
    // Matches 00:01 to 00:09 but not 00:00: playback has to advance, not merely begin.
    await expect(page.locator('#kx-minutes .z-ptime')).toContainText(/00:0[1-9]/);
    await bar.getByRole('button', { name: '删除缓存' }).tap();
    // The drop has no limit on its number of uses, so it would also stop the download that
    // follows.
    site.service.faults.clear();
    // A download continues while another screen is shown.
    const line = gate();
    // Holds the reply until `line.open()`, which keeps the download running while the test moves
    // between screens.
    site.service.faults.add({ path: 'agent/audio/a', until: line.opened, times: 1 });
    await bar.getByRole('button', { name: '离线缓存' }).tap();
    await page.evaluate(() => window.__kxNavigateTo('rec'));
    await expect(bar).toBeHidden();
    await page.evaluate(() => window.__kxNavigateTo('summary'));
    // The bar has to report the download that is still running instead of offering to start one.
    await expect(bar).toContainText('正在缓存');
    line.open();
    await expect(bar).toContainText('750 KB');

    // Signing out deletes the offline copy, even when its row hasn't been displayed since the start of the page.
    const isStored = () => page.evaluate(async () => (await indexedDB.databases()).some(({ name }) => name === 'kx_audio_db'));
    // Reloading also brings back the rule that hides legacy surfaces. `showLegacy` isn't called
    // again, so the row stays out of sight until the sign-out.
    await page.reload();
    await expect(page.locator('.kx-zdt .t1')).toHaveText('新版本进度与发布安排');
    await page.waitForFunction(() => window.__kxZDraft);
    // Without this check, the last one would pass just as well if nothing had been stored.
    expect(await isStored()).toBe(true);
    await page.evaluate(() => window.KestroAuth.logout());
    await expect.poll(isStored).toBe(false);
  });

  test('a draft that awaits a decision is shown in full; without one, a message says so', async ({ page }) => {
    const show = () => page.evaluate(() => window.__kxZDraft(window.__kx_app.activeRecord!));
    // `show` takes for granted that a recording is open, so it may be called only after this title
    // has appeared.
    await expect(page.locator('.kx-zdt .t1')).toHaveText('新版本进度与发布安排');
    // Two decisions are pending, and only the second is an email. The dialog has to choose it by
    // its kind, not by its position.
    const pending_approvals = [
      { id: '1', tool_name: 'create_project' },
      { id: '2', tool_name: 'draft_external_email', risk: 'L2', args: { to: 'a@b.c', subject: '报价', body: '您好' } },
    ];
    const runs = { json: { ok: true, data: { runs: [{ id: 'r', pending_approvals }] } } };
    // Answers this request in place of the service. The pattern includes the query with the id
    // `a`, and `unroute` below needs exactly the same text.
    await page.route('**/agent/runs?record_id=a', (route) => route.fulfill(runs));
    // The opened recording has asked for its drafts already, and `show` would share the reply.
    await page.reload();
    await expect(page.getByText('待发邮件')).toBeVisible();
    await show();
    await expect(page.getByRole('dialog', { name: '邮件草稿' })).toContainText('高风险外发 · 确认后才会发给对方');
    await page.getByRole('button', { name: '去确认发送' }).tap();
    await expect(page.locator('[data-proto-state="confirm"]')).toBeVisible();
    // With the route gone, the service itself answers and has no drafts for `a`. `show` has to ask
    // again for this to be noticed, instead of using the earlier reply.
    await page.unroute('**/agent/runs?record_id=a');
    await show();
    await expect(toast(page)).toHaveText('本次录音暂无待确认草稿');
  });
});

test('the short list groups recordings by person and project, and opens the whole library in a dialog', async ({ page, person }) => {
  // Two recordings share 小林 and the third has no people, which gives the heading '小林 · 2 段' below.
  person.has({ title: '周会', people: ['小林'] }, { title: '<b>评审</b>', people: ['小林'] }, { title: '独白' });
  await person.open();
  await showLegacy(page, 'kx-short-list');
  const list = page.locator('#kx-short-list');
  await expect(list.locator('.phone-rec-item')).toHaveCount(3);
  await list.getByRole('button', { name: '人物' }).tap();
  await expect(list.getByRole('heading', { name: '小林 · 2 段' })).toBeVisible();
  // Markup in a title is shown as text.
  await expect(list.getByText('<b>评审</b>')).toBeVisible();
  await list.getByRole('button', { name: '项目' }).tap();
  await expect(list).toContainText('还没有录音被归入项目');
  // The page has already learned that there are no projects. The route supplies one, and
  // `_loadProjectsForRec` makes the page ask again.
  await page.route('**/workspace/projects', (route) =>
    route.fulfill({ json: { ok: true, data: { projects: [{ name: '官网', record_ids: ['r1'] }] } } }),
  );
  await page.evaluate(() => window.__kx_app._loadProjectsForRec());
  await expect(list.getByRole('heading', { name: '官网 · 1 段' })).toBeVisible();
  await list.getByRole('button', { name: '查看全部' }).tap();
  const library = page.getByRole('dialog', { name: '录音库' });
  await library.getByText('独白').tap();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('独白');
  // Going back has to lead to the dialog from which the recording was opened, still open, and not
  // to the list beneath it.
  await page.goBack();
  await expect(library.getByText('独白')).toBeVisible();
  await page.keyboard.press('Escape');
  // `>` keeps to the list that lies directly on the screen; one nested deeper doesn't match.
  await page.locator('[data-proto-state="rec"] > .phone-rec-list').getByText('独白').tap();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('独白');
});

test('minutes can be browsed as cards: a swipe shows the next one, and its button opens the recording', async ({ page, person }) => {
  // The dates fix the order, newest first: 周会 is card 1 and 面谈 is card 2. The type `one_on_one`
  // appears on the second card as '一对一沟通'.
  person.has(
    { title: '周会', created_at: '2026-03-02' },
    { title: '面谈', record_type: 'one_on_one', people: ['王五'], created_at: '2026-03-01' },
  );
  await person.open();
  await page.locator('.phone-rec-list').getByText('周会').tap();
  await showLegacy(page, 'kx-sum-list');
  const list = page.locator('#kx-sum-list');
  await expect(list.locator('.kx-sum-row b')).toHaveText(['周会', '面谈']);
  await list.getByRole('radio', { name: '卡片' }).tap();
  await expect(list).toContainText('1 / 2');
  const card = (await list.locator('.kx7-card').first().boundingBox())!;
  await page.mouse.move(card.x + 150, card.y + 60);
  await page.mouse.down();
  // From 150 to 290 makes 140 px, in four moves of 35 px, so the page sees a drag in progress
  // instead of a single jump.
  await page.mouse.move(card.x + 290, card.y + 60, { steps: 4 });
  await page.mouse.up();
  await expect(list).toContainText('2 / 2');
  // Without `first()`, this also fails if the card that was swiped away is still there.
  await expect(list.locator('.kx7-card')).toContainText('一对一沟通');
  await list.getByRole('button', { name: '记入档案' }).tap();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('面谈');
});

test('a card that is flung aside comes back if there is no other one', async ({ page, person }) => {
  person.has({ title: '周会' });
  await person.open();
  await page.locator('.phone-rec-list').getByText('周会').tap();
  await showLegacy(page, 'kx-sum-list');
  await page.getByRole('radio', { name: '卡片' }).tap();
  const card = page.locator('.kx7-card');
  const before = (await card.boundingBox())!;
  // Its flight may be shorter than a frame on a busy machine. As long as it lasts, the card takes no taps.
  const flung = card.evaluate((element: HTMLElement) => new Promise<void>((resolve) => {
    const look = () => element.style.pointerEvents === 'none' && resolve();
    // The observer is called soon after the script that changed the style, without waiting for a
    // frame. Polling from the test could miss the whole flight.
    new MutationObserver(look).observe(element, { attributeFilter: ['style'] });
  }));
  // `flung` is awaited only after the drag. Waiting for it earlier would never end, because the
  // drag brings about the change.
  await drag(page, [before.x + 100, before.y + 60], [before.x + 250, before.y + 60]);
  await flung;
  // With 0 digits, the position may differ by less than half a pixel. The flight has to be awaited
  // first, because a card that hasn't moved yet is at `before.x` too.
  await expect.poll(async () => (await card.boundingBox())!.x).toBeCloseTo(before.x, 0);
});

test('during a recording from the top bar, a line can be given another speaker; afterwards, its progress is shown', async ({
  page, person, site,
}) => {
  const old = meeting(20, { id: 'a' });
  // One mark gives the button '仅看标记 · 1' and then a single visible line, on which `correct`
  // relies.
  person.has({ ...old, metadata: { ...old.metadata, marks: [3] } });
  await person.open();
  await expect(page.locator('.phone-rec-list').getByText('新版本进度与发布安排')).toBeVisible();
  await showLegacy(page);
  await page.getByRole('button', { name: '快速录音' }).tap();
  await expect(page.locator('#kx-orb-zone')).toContainText('AI 正在听');

  const lines = page.locator('#kx-tx-lines');
  await lines.getByRole('button', { name: '仅看标记 · 1' }).tap();
  await expect(lines.locator('.phone-line:visible')).toHaveCount(1);
  site.service.faults.add({ path: 'records/a', method: 'PATCH', status: 500, times: 1 });
  // Runs twice, first into the fault and then past it. The filter for marked lines has to be on:
  // with several visible lines, the locator for the name would be ambiguous.
  const correct = async () => {
    await lines.locator('.phone-line:visible .who').tap();
    await page.getByRole('dialog').getByRole('button', { name: '说话人3' }).tap();
  };
  await correct();
  await expect(toast(page)).toHaveText('保存失败，请重试');
  await correct();
  await expect(lines.locator('.phone-line:visible .who')).toHaveText('说话人3');

  // Comparing text works because the parts have fixed widths: '00:00:10' sorts after '00:00:02'.
  // The recording thus lasts at least two seconds before it is stopped.
  await page.waitForFunction(() => document.querySelector('.phone-rectimer')!.textContent! >= '00:00:02');
  await page.locator('.kx-s11-head').getByRole('button', { name: '返回' }).tap();
  const line = gate();
  // Holds the upload, so that the message about the running transcription stays long enough to be
  // seen.
  site.service.faults.add({ path: 'records', method: 'POST', until: line.opened });
  await page.getByRole('button', { name: '停止录音' }).tap();
  await expect(page.locator('#kx-tx-hero')).toContainText('正在转写本次录音');
  line.open();
  await expect(page.locator('#kx-tx-hero')).toContainText('本次纪要已生成', { timeout: 15_000 });
});

test('a banner is shown while the service works on the open recording, and says so when that takes too long', async ({ page, person }) => {
  person.has({ title: '周会', summary: '好', enrichment_status: 'processing' });
  // Installed before the page loads, so that the page's timers use this clock and nobody has to
  // wait 151 real seconds.
  await page.clock.install();
  await person.open();
  await page.locator('.phone-rec-list').getByText('周会').tap();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('周会');
  await showLegacy(page, 'kx-enrich');
  const banner = page.locator('#kx-enrich');
  await expect(banner).toContainText('AI 正在深度分析');
  // The recording stays 'processing' in the service, so only the passing of time can change the
  // banner.
  await page.clock.fastForward(151_000);
  await expect(banner).toContainText('深度分析暂未完成');
});

test('the long page doesn’t freeze while it lacks its mind map and another tab is chosen', async ({ page, person }) => {
  person.has({ title: '周会', summary: '好', transcript: '一' });
  await page.clock.install();
  await person.open();
  await page.locator('.phone-rec-list').getByText('周会').tap();
  await showLegacy(page, 'kx-minutes');
  await expect(page.locator('#kx-minutes')).toContainText('导图生成中…');
  await page.getByRole('tab', { name: '转写' }).tap();
  // Runs every timer that falls due within five seconds, repeated ones too, whereas `fastForward`
  // fires each at most once. If the missing map made the page redraw without end, this call or the
  // check after it would time out.
  await page.clock.runFor(5000);
  await expect(page.locator('#kx-minutes')).toContainText('周会');
});

test('scripts outside the bundle can show the progress of a recording', async ({ page, person }) => {
  person.has({ title: '周会', transcript: '一 二三', todos: [{ title: '写纪要' }] });
  await person.open();
  await expect(page.locator('.phone-rec-list').getByText('周会')).toBeVisible();
  await page.waitForFunction(() => window.kxTxHero);
  await showLegacy(page, 'kx-tx-hero');
  const hero = page.locator('#kx-tx-hero');
  await page.evaluate(() => window.kxTxHero.enterTranscribing());
  await expect(hero).toContainText('正在转写本次录音');
  await page.evaluate(() => window.kxTxHero.enterFailed('没有网络'));
  await expect(hero).toContainText('没有网络');
  // `void` discards the result, so `evaluate` neither waits for it nor has to carry it over to the
  // test.
  await page.evaluate(() => void window.__kxPending.placeholder());
  await expect(hero).toContainText('上传中');
  await page.evaluate(() => window.__kxPending.clearPlaceholder());
  await expect(hero, 'after a failed upload').toContainText('转写失败');
  await page.evaluate(() => window.kxTxHero.enterReady(window.__kx_app.records[0]));
  // '一 二三' counts as 3 because the space is left out.
  await expect(hero.locator('.chip')).toHaveText(['3 字', '1 个待办', '01:00']);
  await hero.getByRole('button', { name: '查看本次纪要' }).tap();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('周会');
});

test('signing out removes the progress of a recording from the page', async ({ page, person }) => {
  person.has({ title: '周会', transcript: '一 二三' });
  await person.open();
  await expect(page.locator('.phone-rec-list').getByText('周会')).toBeVisible();
  await page.waitForFunction(() => window.kxTxHero);
  await showLegacy(page, 'kx-tx-hero');
  await page.evaluate(() => window.kxTxHero.enterReady(window.__kx_app.records[0]));
  // Makes sure that there is something to remove; an empty block would pass the last check by
  // itself.
  await expect(page.locator('#kx-tx-hero')).toContainText('3 字');
  await page.evaluate(() => window.KestroAuth.logout());
  await expect(page.locator('#kx-tx-hero section')).toHaveCount(0);
});

test('a file that isn’t audio is refused, and an audio file opens the import', async ({ page, person }) => {
  await person.open();
  await showLegacy(page, 'kx-import-one', 'kx-pills');
  // Both files have the same bytes and no type, so the name alone decides between refusal and
  // import. The capitals in 'a.WAV' must not matter.
  const choose = (name: string) => page.locator('#kx-import-one input').setInputFiles({ name, mimeType: '', buffer: silence(1, 8000) });
  await choose('a.txt');
  await expect(toast(page)).toHaveText('没有识别到有效音轨，原文件不会被修改');
  await choose('a.WAV');
  await expect(page.getByRole('dialog')).toContainText('a.WAV');
  await page.keyboard.press('Escape');
  await page.evaluate(() => window.__kx_setOled(null, '请靠近一些'));
  await expect(page.locator('.card-oled')).toContainText('请靠近一些');
  await page.locator('#kx-pills').getByRole('button', { name: '翻译' }).tap();
  await expect(page.locator('[data-proto-state="talk"]')).toBeVisible();
});

test('legacy surfaces whose code can’t be fetched show no error dialog', async ({ page, person }) => {
  await person.open();
  await page.waitForFunction(() => window.kxTxHero);
  // Listens before the surfaces are shown, since the failure may come at once. Scripts are blocked
  // only after `kxTxHero` exists, so that the app itself can start.
  const refused = page.waitForEvent('requestfailed', (request) => request.url().includes('/assets/'));
  await page.route('**/assets/*.js', (route) => route.abort());
  await showLegacy(page);
  await refused;
  // The absence of a dialog would be true immediately, so the page first gets time to react to the
  // refused script.
  await settle(page);
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test.describe('with everything fetched that may be opened', () => {
  test.use({ fetchesAhead: true });

  test('hidden legacy surfaces fetch neither code nor data', async ({ page, person, site }) => {
    // Triples the time limit, as the test visits all screens but four and lets each one settle.
    test.slow();
    const record = meeting(20, { id: 'a' });
    person.has(record, { id: 'b', title: '乙会' });
    // Collects requests during the whole test, as in 'GET /odalen/assets/a-1.js'. The query is
    // left out, so patterns can be anchored at the end.
    const asked: string[] = [];
    page.on('request', (request) => asked.push(`${request.method()} ${new URL(request.url()).pathname}`));
    await person.open();
    await page.locator('.phone-rec-list').getByText(record.title!).tap();
    for (const tab of ['转写', '问答', '纪要']) await page.getByRole('tab', { name: tab }).tap();
    // Wait until the page has prefetched what may be opened later.
    await expect.poll(() => asked.some((path) => path.includes('report-sheet'))).toBe(true);
    const legacy = ['outputhub', 'weekly', 'conflicts', 'graph'];
    const views = await page.locator('.phone-view').evaluateAll((all) => all.map((view) => (view as HTMLElement).dataset.protoState!));
    // If one of these screens were renamed, the loop below would visit it and fetch its legacy
    // code. This check reports the new name directly.
    expect(views).toEqual(expect.arrayContaining(legacy));
    for (const view of views.filter((name) => !legacy.includes(name))) {
      await page.evaluate((name) => window.__kxNavigateTo(name), view);
      await settle(page);
    }
    await page.evaluate(() => window.__kxNavigateTo('rec'));

    // The service worker stores the files of the visible app. All others belong to legacy surfaces, and are named after them.
    const worker = await (await fetch(`${site.origin}/odalen/sw.js`)).text();
    // The closing quote makes the whole file name count, so a longer name with the same beginning
    // isn't taken for this one.
    const isHidden = (file: string) => !worker.includes(`/odalen/assets/${file}"`);
    // Reads the built app from the disk, so a build has to exist and be the one that the site
    // serves.
    const hidden = readdirSync('dist/odalen/assets').filter(isHidden);
    const surfaces = [...readFileSync('src/legacy.ts', 'utf8').matchAll(/import\('.+\/(.+)'\)/g)].map(([, name]) => name!);
    // Keeps the loop from passing on an empty list if the imports are ever written differently.
    expect(surfaces.length).toBeGreaterThan(20);
    for (const name of surfaces) expect(hidden.some((file) => file.startsWith(`${name}-`)), name).toBe(true);

    // 'GET /odalen/assets/a-1.js' gives 'a-1.js'. For other requests, `split` has no second part,
    // and `flatMap` drops the empty array that takes its place.
    const files = () => asked.flatMap((line) => line.split('/odalen/assets/')[1] ?? []);
    const requests = () => asked.filter((line) => LEGACY_PATHS.test(line));
    // Shows that much was fetched; otherwise the two empty lists below would prove nothing.
    expect(files().length).toBeGreaterThan(50);
    expect(files().filter(isHidden)).toEqual([]);
    expect(requests()).toEqual([]);

    // The same filters find the files and requests of displayed surfaces.
    await showLegacy(page);
    await expect(page.locator('#kx-home-todo')).toBeVisible();
    await expect.poll(() => files().filter(isHidden).length).toBeGreaterThan(5);
    await expect.poll(() => requests().length).toBeGreaterThan(0);
  });
});
