/*
 * Drives the legacy assistant surfaces in a browser and compares what they show with the state of
 * a local service. The tests first fill the account through person.has, carryOut or workOf and
 * then open the page, so that its first reads find the data. Faults added to the service make
 * chosen requests fail; those without a limit of times have to be cleared before a retry can
 * succeed. Some steps also read the service's store, because the page alone can't show how many
 * runs were started or what was sent.
 */
import { carryOut, workOf } from '../local/service/agent';
import { interruption } from '../local/service/families/assistant';
import { showLegacy } from './legacy';
import { expect, test } from './site';

test('the legacy home of the assistant counts drafts and todos, and leads to the drafts; a failed read can be retried', async ({
  page, person, site,
}) => {
  person.has({ title: '报价会', summary: '好', todos: [{ title: '发报价', risk_level: 'L2' }, { title: '订会议室' }] });
  const account = site.service.store.account(person.phone);
  // The request to draft an email on this recording leaves one draft to confirm, which the home
  // counts below as 1 待确认.
  carryOut(account, { prompt: '整理并起草邮件', record: account.records[0]!.final });
  site.service.faults.add({ path: 'aggregates/decision-portrait', status: 500 });
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go="agent"]').tap();
  await showLegacy(page, 'kx-agx');
  const home = page.locator('#kx-agx');
  await expect(home).toContainText('加载失败');
  site.service.faults.clear();
  await home.getByRole('button', { name: '重试' }).tap();
  await expect(home.locator('#kx-agx-brief')).toHaveText('已沉淀 1 场录音，AI 整理出 1 条待确认、2 个待办。');
  await expect(home.locator('#kx-agx-focus-slot')).toContainText('重要待办 · 发报价');
  // The s flag lets the dot cross line breaks between the title and the count.
  await expect(home.locator('#kx-agx-recent')).toContainText(/报价会.*1 待确认/s);
  if (process.env.SHOTS) await page.screenshot({ path: '.cache/home.png', fullPage: true });
  // Names match by substring unless exact is set, and the entry of the recording contains the same
  // words.
  await home.getByRole('button', { name: '1 待确认', exact: true }).tap();
  await expect(page.locator('.phone-view.active[data-proto-state="confirm"]')).toContainText('发报价');
  await page.evaluate(() => window.__kxNavigateTo('agent'));
  await home.getByRole('button', { name: '生成周报' }).tap();
  await expect(page.locator('.kx-chat-user')).toHaveText('生成周报');
  await expect(page.locator('.kx-chat-asst')).toContainText('进展、决策、待办、风险');
});

test('the legacy archive lists documents, projects and events; an event with a spoken date is under its day', async ({
  page, person, site,
}) => {
  const account = site.service.store.account(person.phone);
  carryOut(account, { prompt: '整理' });
  const work = workOf(account);
  // The first event has a date that can't be turned into a day, the second a spoken one with a
  // time. They are added in this order so that the calendar has to sort them: 复盘 comes first under
  // its weekday as 09:30, and 交稿 follows under 待定 with its original words.
  work.events.push(
    { title: '交稿', when: '以后再说', with_who: [], duration_min: 30 },
    { title: '复盘', when: '明早 9:30', with_who: ['小林'], duration_min: 30 },
  );
  // A progress of 59.5 must appear rounded, as 60%. The extra fields go through Object.assign
  // because its result, unlike an object literal, isn't checked for excess properties.
  work.projects.push(Object.assign({ name: '官网改版', confirmed_at: Date.now() }, { progress: 59.5, commitments: 0, members: 5 }));
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('outputhub'));
  const hub = page.locator('.phone-view.active[data-proto-state="outputhub"]');
  await expect(hub.locator('li')).toContainText(/笔记\s+.*纪要.*\s+\d+月\d+日 · 1 KB/);
  await hub.getByRole('button', { name: '纪要' }).tap();
  await expect(page.getByRole('dialog')).toContainText('近期总结');
  await page.keyboard.press('Escape');
  site.service.faults.add({ path: 'workspace/projects', status: 500 });
  await hub.getByRole('tab', { name: '项目' }).tap();
  await expect(hub).toContainText('加载失败');
  site.service.faults.clear();
  await hub.getByRole('button', { name: '重试' }).tap();
  await expect(hub).toContainText(/进行中项目\s+官网改版\s*60%/);
  await expect(hub.locator('.counts')).toHaveText('承诺 0');
  await hub.getByRole('tab', { name: '日历' }).tap();
  // An array demands exactly two sections in this order. The weekday is left open by the dot, as
  // it depends on the day the test runs.
  await expect(hub.locator('section')).toHaveText([/周.\s+09:30\s+复盘\s+小林/, /待定\s+以后再说\s+交稿/]);
  if (process.env.SHOTS) await page.screenshot({ path: '.cache/hub.png' });
  await expect(hub.getByRole('tab', { name: '日历' })).toHaveText('日历 · 2');
});

test('the legacy dashboard runs actions on all recordings, and shows their steps and documents', async ({ page, person }) => {
  person.has(
    { title: '报价会', summary: '先报价', todos: [{ title: '发报价', risk_level: 'L2' }, { title: '订会议室' }] },
    { title: '周会', summary: '好', todos: [{ title: '同步小林', risk_level: 'L1' }] },
  );
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go="agent"]').tap();
  await showLegacy(page, 'kx-ag-cross');
  const board = page.locator('#kx-ag-cross');
  await expect(board.locator('#kx-agx-title')).toHaveText('基于 2 段录音 · 3 条待办');
  await expect(board.locator('#kx-agx-todos')).toHaveText(/发报价[^]*同步小林[^]*订会议室/);
  await expect(board.locator('#kx-agx-l2-banner')).toContainText('1 个待办 需双确认');
  if (process.env.SHOTS) {
    await page.evaluate(() => document.querySelector('#kx-ag-cross')!.scrollIntoView());
    await page.screenshot({ path: '.cache/board.png' });
  }
  // The second click must not start a second run, so exactly one dialog is expected afterwards.
  await board.getByRole('button', { name: '批量落地 L0 待办' }).dblclick();
  const sheet = page.getByRole('dialog');
  await expect(sheet).toHaveCount(1);
  await expect(sheet).toContainText('L0 批量执行 · 1 条待办（来自 1 段录音）');
  // The rows of the sheet move until its text is complete.
  const isDone = () => expect(sheet.locator('header')).toContainText('完成');
  await isDone();
  await sheet.getByRole('button', { name: 'search_memory' }).tap();
  await expect(page.locator('.step-sheet')).toContainText('找到 1 条录音');
  await page.keyboard.press('Escape');
  // The first Escape closes the sheet of the step, the second the dialog of the run below it.
  await page.keyboard.press('Escape');
  await expect(board.locator('#kx-agx-title')).toHaveText('基于 2 段录音 · 2 条待办');
  await board.getByRole('button', { name: '整理知识库' }).tap();
  await isDone();
  await sheet.getByRole('button', { name: 'write_note' }).tap();
  await page.getByRole('button', { name: '打开已保存的文档' }).tap();
  await expect(page.locator('.document-sheet')).toContainText('周会');
});

test('operations for outside scripts start a run on recordings, return its result, and show one of its steps', async ({ page, person }) => {
  person.has({ id: 'a', title: '周会' });
  await person.open();
  // The function is published some time after the page has loaded, and calling it earlier would
  // throw.
  await page.waitForFunction(() => '_streamCrossAction' in window.__kx_app);
  // The promise isn't awaited here, so the dialog can be checked while the run goes on. It is
  // resolved by onDone with the result of the run, which is compared below.
  const report = page.evaluate(() => new Promise((onDone) => void window.__kx_app._streamCrossAction({
    title: '<b>归档</b>',
    endpoint: '/api/v1/kestrix/agent/cross-batch/stream',
    body: { record_ids: ['a'], mode: 'archive', role: 'founder' },
    onDone,
  })));
  // The title holds tags on purpose: they can be found in the text only if the page shows them as
  // characters and doesn't insert them as markup.
  await expect(page.getByRole('dialog')).toContainText('<b>归档</b>');
  expect(await report).toMatchObject({ runStatus: 'done', toolN: 2, artiN: 1 });
  await page.keyboard.press('Escape');
  // The step is chosen by its id, t2, and its result belongs to it through tool_call_id. Its
  // arguments arrive as a JSON string without spaces; the expected text has a space after the
  // colon, so the page must parse and format them.
  await page.evaluate(() => window.__kx_app._openToolDetail({
    record_id: 'a', turns: [
      {
        type: 'assistant_message',
        tool_calls: [{ id: 't1', name: 'search_memory', arguments: '{}' }, { id: 't2', name: 'write_note', arguments: '{"title":"周会"}' }],
      },
      { type: 'tool_result', tool_call_id: 't2', risk: 'L1', result: { output: '写好了' } },
    ],
  }, { id: 't2' }));
  await expect(page.locator('.step-sheet')).toContainText(/write_note[^]*"title": "周会"[^]*写好了/);
});

test('an action on all recordings that the service refuses shows an error', async ({ page, person, site }) => {
  person.has({ title: '周会' });
  await person.open();
  await page.waitForFunction(() => 'launchWeeklyReport' in window.__kx_app);
  site.service.faults.add({ path: 'agent/cross-batch/stream', status: 500 });
  // With void the evaluation returns at once. Otherwise it would wait for the action, and a
  // rejected promise would end the test before the dialog is checked.
  await page.evaluate(() => void window.__kx_app.launchWeeklyReport());
  await expect(page.getByRole('dialog')).toContainText('启动失败');
});

test('legacy roles: a run on the open recording can be continued with an instruction, and its drafts approved in place', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '报价会', summary: '先报价', people: ['王总'], todos: [{ title: '发报价', risk_level: 'L2' }] });
  await person.open();
  // Roles work on the open recording, so it has to be set before the surface is shown.
  await page.evaluate(() => window.__kx_app.setActive('a'));
  await page.locator('.phone-bottombar [data-proto-go="agent"]').tap();
  await showLegacy(page, 'kx-ag-cross');
  // Counts the runs in the service's store, where a run shows up even if the page never got a
  // reply about it.
  const runs = () => workOf(site.service.store.account(person.phone)).runs.length;
  const board = page.locator('#kx-ag-cross');
  const pane = board.locator('[data-agent-role-pane]');
  await board.getByText('对单条录音做精细处理').tap();

  // Only the replies are lost: the next try finds the run and starts no second one.
  await page.route('**/agent/runs**', async (route) => {
    // For a POST, route.fetch lets the service do the work before the reply is thrown away. Other
    // requests are aborted without reaching it, so the page can't find the run yet.
    if (route.request().method() === 'POST') await route.fetch();
    await route.abort();
  });
  const draft = board.getByRole('button', { name: '起草外部跟进邮件' });
  await draft.tap();
  await expect(pane.getByRole('alert')).toContainText('启动失败');
  await page.unrouteAll();
  await draft.tap();
  await expect(pane).toContainText('等待批准');
  // Two taps, one run: the second tap has picked up the run whose reply was lost.
  expect(runs()).toBe(1);
  // The stream of the next run breaks off: the page finds the run without another tap.
  interruption.afterEvents = 3;
  await board.getByRole('button', { name: '运营', exact: true }).tap();
  await expect(pane).toContainText('完成');
  // This setting is shared module state and outlasts the step, so it is removed before the next
  // runs start.
  delete interruption.afterEvents;
  // One run for the draft and one for 运营; finding the interrupted run again has added none.
  expect(runs()).toBe(2);
  await board.getByRole('button', { name: 'PM', exact: true }).tap();
  await pane.getByRole('textbox', { name: '追问 AI' }).fill('改短一点');
  // Only the reply to the instruction is lost: it isn't sent twice.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'reply', times: 1 });
  await pane.getByRole('button', { name: '发送' }).tap();
  await expect(pane).toContainText('你的追问');
  // The field is emptied although the reply was lost, so the page has recognised the instruction
  // as received.
  await expect(pane.getByRole('textbox', { name: '追问 AI' })).toHaveValue('');
  if (process.env.SHOTS) await page.screenshot({ path: '.cache/pane.png' });
  await pane.getByRole('button', { name: 'draft_external_email' }).tap();
  const step = page.locator('.step-sheet');
  // The body is edited before approval, and the store must then hold this text and not the drafted
  // one.
  await step.getByRole('textbox', { name: '正文' }).fill('王总，报价见附件。');
  if (process.env.SHOTS) await page.screenshot({ path: '.cache/step.png' });
  await step.getByRole('button', { name: '确认发送' }).tap();
  await expect(step).toHaveCount(0);
  // toMatchObject also compares the length of an array, so exactly one message may have been sent.
  expect(workOf(site.service.store.account(person.phone)).sent).toMatchObject([{ to: '王总', body: '王总，报价见附件。' }]);

  await expect(pane.locator('.kx-run-hero')).toContainText('完成');

  // The service refuses the run, with and without a stream: the user may try again.
  site.service.faults.add({ path: 'agent/runs/stream', status: 500 });
  site.service.faults.add({ path: 'agent/runs', status: 500 });
  await board.getByRole('button', { name: 'Dev', exact: true }).tap();
  await expect(pane.getByRole('alert')).toContainText('流式连接失败');
  // An error beside a pane that still claims to be running would leave the user waiting, so both
  // are checked.
  await expect(pane).not.toContainText('运行中');
  site.service.faults.clear();
  // The same button serves as the retry: the failed start must not leave it blocked.
  await board.getByRole('button', { name: 'Dev', exact: true }).tap();
  await expect(pane).toContainText('完成');
  await board.getByRole('button', { name: '并发跑 6 角色' }).tap();
  // The exact match counts elements whose whole text is this word. Seven are expected, one more
  // than the six roles.
  await expect(page.getByRole('dialog').getByText('完成', { exact: true })).toHaveCount(7);
  if (process.env.SHOTS) await page.screenshot({ path: '.cache/multi.png' });
});
