/*
 * Checks the legacy screens about memory: the weekly report, similar names, a year with a person,
 * the graphs of people and topics, the portrait, the cards and the lists below them. Recordings
 * are given to the service before the page opens, and the expected numbers follow from them. Many
 * tests let a read fail first, then clear the fault and tap the retry, which shows that a screen
 * recovers without a reload. The surfaces inside the memory and agent screens have to be brought
 * up with showLegacy after visit, whereas the other screens are used directly.
 */
import type { Page } from '@playwright/test';
import { workOf } from '../local/service/agent';
import { showLegacy } from './legacy';
import { expect, test } from './site';
import { settle } from './timing';

/**
 * Takes fractions too: 6.5 gives a time six days and twelve hours ago, safely inside a window of
 * seven days.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

/**
 * The returned locator matches only while the screen is active, and it is looked up anew at each
 * use. It can thus be kept while the test leaves the screen and comes back.
 */
async function visit(page: Page, view: string) {
  await page.evaluate((view) => window.__kxNavigateTo(view), view);
  return page.locator(`.phone-view.active[data-proto-state="${view}"]`);
}

async function shoot(page: Page, name: string) {
  if (process.env.SHOTS) await page.screenshot({ path: `.cache/${name}.png`, animations: 'disabled' });
}

test('the weekly report counts the last seven days, marks a part that can\'t be read, and is copied as text', async ({
  page, person, site, context,
}) => {
  person.has(
    { title: '报价会', created_at: daysAgo(6.5), decisions: ['先发报价', '下周复盘'], todos: [{ title: '发报价', owner: '小林', due: '2026-01-02' }] },
    { title: '对话', created_at: daysAgo(1), metadata: { source: 'conversation' } },
    { title: '旧会', created_at: daysAgo(8), decisions: ['不算'] },
  );
  // Only one of the sources of the report fails, so the counts must still appear beside the error.
  site.service.faults.add({ path: 'aggregates/weekly-digest', status: 500 });
  // The test reads the clipboard itself, which the browser refuses without permission.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await person.open();
  const week = await visit(page, 'weekly');
  await expect(week.locator('dl div')).toHaveText(['1录音', '1对话', '2决策', '1待办']);
  await expect(week.getByRole('alert')).toHaveText('加载失败，请检查网络');
  await expect(week).toContainText('发报价（报价会）');
  site.service.faults.clear();
  await week.getByRole('button', { name: '重试' }).tap();
  await expect(week).toContainText('1 个承诺过了期限还没有兑现');
  await shoot(page, 'weekly');
  await week.getByRole('button', { name: '复制报告' }).tap();
  await expect(page.getByText('报告文本已复制')).toBeVisible();
  // In the copied text a number and its label stand on separate lines, although the page shows
  // them joined as 1录音.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(/^【Odalen Halvane · 本周报告 .+】\n本周报告\n.+每周五自动生成\n1\n录音\n1\n对话/);
});

test('similar names are merged or kept apart as the user decides; a failed merge changes nothing', async ({ page, person, site }) => {
  // Looks the account up at each call, so every check sees the present state of the store.
  const account = () => site.service.store.account(person.phone);
  // Each recording holds one pair of similar names: the first pair will be merged, the second kept
  // apart.
  person.has({ people: ['林工', '林工程师'] }, { people: ['王总', '王总监'] });
  site.service.faults.add({ path: 'conflicts', status: 500 });
  await person.open();
  const view = await visit(page, 'conflicts');
  await expect(view).toContainText('加载失败', { timeout: 15_000 });
  site.service.faults.clear();
  await view.getByRole('button', { name: '重试' }).tap();
  const card = view.locator('article', { hasText: '林工' });
  await expect(card).toContainText('相似 50%');
  await expect(view.locator('article')).toHaveCount(2);
  await shoot(page, 'conflicts');
  // Only the first POST fails, so the same steps can be repeated below and then succeed.
  site.service.faults.add({ path: 'conflicts/*', method: 'POST', status: 500, times: 1 });
  // Exact names are needed here: 林工 is also the beginning of 林工程师, and 合并 that of 合并为. Waiting for
  // the dialog to go makes sure that it no longer covers the card.
  const merge = async () => {
    await card.getByRole('button', { name: '合并为' }).tap();
    await page.getByRole('radio', { name: '林工', exact: true }).check();
    await page.getByRole('button', { name: '合并', exact: true }).tap();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  };
  await merge();
  // The card is still there after the failure, with its error, and can be used for the second
  // attempt.
  await expect(card.getByRole('alert')).toHaveText('合并失败，候选人物没有变化，请重试。');
  await merge();
  await expect(card).toHaveCount(0);
  // The merge reaches the recording itself, where the two names have become one.
  expect(account().records[0]!.final.people).toEqual(['林工']);
  await view.getByRole('button', { name: '忽略' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '忽略' }).tap();
  await expect(view).toContainText('未发现疑似重复人物');
  // Ignoring a pair only removes the suggestion; both names stay in the recording.
  expect(account().records[1]!.final.people).toEqual(['王总', '王总监']);
});

test('similar names: a reply that comes after leaving and returning still updates the list', async ({ page, person }) => {
  person.has({ people: ['林工', '林工程师'] });
  await person.open();
  const view = await visit(page, 'conflicts');
  let answer = () => {};
  // The executor runs at once, so answer already holds the real resolver when the route is set up.
  // The request is held back until the test calls it.
  const answered = new Promise<void>((resolve) => (answer = resolve));
  await page.route('**/conflicts/*/dismiss', async (route) => {
    await answered;
    await route.continue();
  });
  await view.getByRole('button', { name: '忽略' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '忽略' }).tap();
  await visit(page, 'rec');
  await visit(page, 'conflicts');
  // The card is still listed after the return because the service hasn't received the request yet.
  // This makes sure that the reply really comes later.
  await expect(view.locator('article')).toHaveCount(1);
  answer();
  await expect(view).toContainText('未发现疑似重复人物');
});

test('the last year with a person leads to its recordings; a failed read is reported', async ({ page, person, site }) => {
  // With void the evaluation doesn't wait for whatever the function returns, so the sheet can be
  // watched while it loads or fails.
  const open = () => page.evaluate(() => void window.__kx_app._openTimeTravel('小林'));
  // Both recordings include 小林, but one is 40 and the other 500 days old. Only the first lies
  // within a year, hence the single meeting expected below.
  person.has(
    { title: '报价会', created_at: daysAgo(40), people: ['小林'], summary: '谈了报价', decisions: ['先发报价'], todos: [{ title: '发报价', owner: '小林' }] },
    { title: '前年的会', created_at: daysAgo(500), people: ['小林'] },
  );
  site.service.faults.add({ path: 'aggregates/time-travel', status: 500 });
  await person.open();
  await expect.poll(() => page.evaluate(() => typeof window.__kx_app._openTimeTravel)).toBe('function');
  await open();
  const sheet = page.getByRole('dialog');
  await expect(sheet).toContainText('数据加载失败，请稍后再试');
  await sheet.getByRole('button', { name: '关闭' }).tap();
  // The old sheet must be gone first, or the next checks might find it instead of the new one.
  await expect(sheet).toHaveCount(0);
  site.service.faults.clear();
  await open();
  await expect(sheet).toContainText('1 次会议');
  await expect(sheet.locator('#kx-tt-comm')).toContainText('发报价');
  await expect(sheet.locator('#kx-tt-dec')).toContainText('先发报价');
  await shoot(page, 'travel');
  await sheet.getByRole('button', { name: '报价会' }).tap();
  await expect(page.locator('.phone-view.active[data-proto-state="summary"]')).toContainText('谈了报价');
});

test('the memory links to the graph of people and to similar names', async ({ page, person }) => {
  await person.open();
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-ways');
  for (const [way, view] of [['关系图谱', 'graph'], ['同名合并', 'conflicts']] as const) {
    await page.locator('#kx-mem-ways').getByRole('button', { name: way }).tap();
    await expect(page.locator(`.phone-view.active[data-proto-state="${view}"]`)).toBeVisible();
    // Each link leads away from the memory, so the test goes back before it tries the next one.
    await visit(page, 'memory');
  }
});

test('the graph of people shows who meets whom, leads to a person, and follows a merge', async ({ page, person, site }) => {
  // Three people appear with others and form three pairs, in two recordings. 独行侠 is alone in the
  // third recording and counts neither as a person of the graph nor towards its basis.
  person.has({ people: ['小林', '老王', '阿梅'] }, { people: ['小林', '老王'] }, { people: ['独行侠'] });
  site.service.faults.add({ path: 'graph', status: 500 });
  await person.open();
  const graph = await visit(page, 'graph');
  await expect(graph).toContainText('图谱加载失败', { timeout: 15_000 });
  site.service.faults.clear();
  await graph.getByRole('button', { name: '重试' }).tap();
  await expect(graph).toContainText('3 人 · 3 组关系 · 基于 2 条多人录音');
  await expect(graph.locator('.kx-grank-r').first()).toContainText('2 次会议');
  const node = graph.locator('.kx-gnode[data-id="阿梅"]');
  // The first tap selects the person and names the two who appeared with 阿梅, 小林 and 老王. Only a
  // second tap on the same node opens the dialog.
  await node.tap();
  await expect(graph.locator('#kx-graph-cap')).toContainText('一起出现（2 人）');
  await shoot(page, 'relations');
  await node.tap();
  await expect(page.getByRole('dialog')).toContainText('1 次会议');
  await page.getByRole('button', { name: '合并别名到「阿梅」' }).tap();
  await page.getByLabel('要合并到「阿梅」的别名').fill('老王');
  await page.getByRole('button', { name: '合并', exact: true }).tap();
  // The graph is still open behind the merge and has to drop the merged name without being visited
  // again.
  await expect(graph.locator('.kx-gnode[data-id="老王"]')).toHaveCount(0);
});

test('the portrait sums up how the user decides; a failed read can be repeated', async ({ page, person, site }) => {
  person.has(
    { topics: ['报价', '官网'], people: ['小林'] },
    { topics: ['报价'], people: ['小林'], todos: [{ title: '发报价', owner: '小林', due: '2020-01-02' }] },
  );
  site.service.faults.add({ path: 'aggregates/decision-portrait', status: 500 });
  await person.open();
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-portrait');
  const portrait = page.locator('#kx-mem-portrait');
  await expect(portrait).toContainText('加载失败');
  site.service.faults.clear();
  await portrait.getByRole('button', { name: '重试' }).tap();
  await expect(portrait).toContainText('但有 1 项承诺已逾期');
  // nth counts from zero, so this is the second bar.
  await expect(portrait.locator('.bar b').nth(1)).toHaveAttribute('style', 'width: 50%');
  await shoot(page, 'portrait');
  await portrait.getByRole('button', { name: '去助手处理' }).tap();
  await expect(page.locator('.phone-view.active')).toHaveAttribute('data-proto-state', 'initiatives');
});

test('a search in the memory graph shows the answer with its recordings', async ({ page, person, site }) => {
  // The graph gets a node for each person and topic: three people and two topics make the five
  // expected below. The recording of 100 days ago still contributes its two.
  person.has(
    { title: '小林谈报价', people: ['小林', '老王'], topics: ['报价'], summary: '好' },
    { created_at: daysAgo(100), people: ['阿梅'], topics: ['官网'] },
  );
  site.service.faults.add({ path: 'graph/snapshot', status: 500 });
  await person.open();
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-graph');
  const graph = page.locator('#kx-mem-graph');
  await expect(graph).toContainText('加载失败');
  site.service.faults.clear();
  await graph.getByRole('button', { name: '重试' }).tap();
  await expect(graph.locator('.kx7-node')).toHaveCount(5);
  await graph.getByRole('textbox').fill('小林');
  await graph.getByRole('button', { name: '检索' }).tap();
  await expect(graph.locator('.kx7-graph-narrative')).toHaveText('“小林” → 小林出现在 1 段录音里');
  // The id of a node joins its kind and its name, so a person and a topic with the same name stay
  // apart.
  await expect(graph.locator('.kx7-node.is-focus')).toHaveAttribute('data-id', 'people:小林');
  await shoot(page, 'memory-graph');
  // Outside scripts can search too.
  await page.evaluate(() => window.KestrixV7.Graph.recall('阿梅'));
  await expect(graph.locator('.kx7-graph-narrative')).toHaveText('“阿梅” → 阿梅出现在 1 段录音里');
  await page.evaluate(() => window.KestrixV7.Graph.searchRecords('小林'));
  await expect(graph.getByRole('button', { name: '《小林谈报价》' })).toBeVisible();
  // A search for recordings fills their list but leaves the sentence of the last recall, about 阿梅,
  // as it was.
  await expect(graph.locator('.kx7-graph-narrative')).toContainText('阿梅');
  await page.evaluate(() => window.KestrixV7.Graph.recall('小林'));
  await expect(graph.locator('.kx7-node.is-focus')).toHaveAttribute('data-id', 'people:小林');
  // Nodes must work from the keyboard too: Enter on the focused one opens the same kind of dialog
  // as other ways of choosing it.
  await graph.locator('.kx7-node.is-focus').focus();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toContainText('关联录音1 段');
  await page.keyboard.press('Escape');
  await graph.getByRole('button', { name: '《小林谈报价》' }).tap();
  await expect(page.locator('.phone-view.active')).toHaveAttribute('data-proto-state', 'summary');
});

test('the memory cards and both graphs show what scripts and the service send in other types', async ({ page, person }) => {
  // The star at the end admits a query but no further slash, so the answer for graph isn't given
  // to graph/snapshot or graph/recall.
  const answer = (path: string, data: object) =>
    page.route(`**/kestrix/${path}*`, (route) => route.fulfill({ json: { ok: true, data } }));
  // Number turns 2026 into a number, while the other labels give NaN and stay strings. The ids are
  // the numbers 0 to 2, and positions and weights are partly strings, so the page has to convert
  // them before it calculates.
  const nodes = ['2026', '小林', '报价'].map((label, index) => ({ id: index, label: Number(label) || label, x: '0.5', y: index / 3, weight: '2' }));
  // One object serves both graphs, so it names its ends twice, as from and to and as source and
  // target. One end is the string 0 although the node's id is the number 0; the edge is drawn only
  // if the two are matched across types.
  const pair = { from: '0', to: 1, source: '0', target: 1, weight: '1' };
  await answer('graph', { nodes, edges: [pair] });
  await answer('graph/snapshot', { nodes, edges: [pair] });
  await answer('graph/recall', { nodes, edges: [pair], recall: { node_ids: [1] } });
  await answer('search', { hits: [{ id: 7, title: '周会', score: '0.876' }] });
  await person.open();
  const relations = await visit(page, 'graph');
  // Three nodes and one edge make four.
  await expect(relations.locator('.kx-gnode, .kx-gedge')).toHaveCount(4);
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-graph', 'kx-mem-cards');
  await expect(page.locator('.kx7-node, .kx7-edge')).toHaveCount(4);
  await page.evaluate(() => window.KestrixV7.Graph.recall('小林'));
  // The recall names id 1, which is the second label of the list.
  await expect(page.locator('.kx7-node.is-focus')).toHaveAttribute('aria-label', '小林');
  // The score comes as the string 0.876 and is shown rounded to two places.
  await expect(page.getByRole('button', { name: '《周会》' })).toContainText('0.88');
  // When the first rate is null, the other one, 64, is shown.
  await page.evaluate(() => window.__kx_app._renderMemPortrait({ fulfillment_rate: null, completion_rate: 64 } as object));
  await expect(page.locator('#kx-mem-cards')).toContainText('64%');
  await page.evaluate(() => window.__kx_app._renderMemTopics({ topics: [{ name: null, count: 2 }, { name: '报价', count: 1 }] } as object));
  // The topic without a name is left out, and the remaining one keeps its own count.
  await expect(page.locator('#kx-mem-cards .radar')).toHaveAttribute('aria-label', '报价 1');
});

test('the memory cards survive a failed read, and ignore the stored copy of another user', async ({ page, person, site }) => {
  person.has({ people: ['小林', '老王'], topics: ['报价'], decisions: ['先发报价'] }, { people: ['小林'], topics: ['报价'] });
  await person.open();
  // The copy belongs to the user id other. It is stored after the page has opened, when its
  // storage can be reached, and before the visit that would read it.
  await page.evaluate(() =>
    localStorage.setItem(
      'kx7.memCache.v1',
      JSON.stringify({ at: Date.now(), uid: 'other', payload: { people: [{ id: 1, name: '别人' }] } }),
    ),
  );
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-cards');
  const cards = page.locator('#kx-mem-cards');
  await expect(cards).toContainText('关系网络 · 2 位');
  await expect(cards).toContainText('本周沉淀 · 1');
  // 报价 is a topic of both recordings, which makes it a line that runs across meetings.
  await expect(cards).toContainText('跨会议主线 · 1 条');
  await expect(cards).not.toContainText('别人');
  if (process.env.SHOTS) await cards.screenshot({ path: '.cache/cards.png', animations: 'disabled' });
  // This fault has no limit and isn't cleared, so the reads of aggregates fail for the rest of the
  // test. The cards must keep what they had, and their buttons must still open dialogs.
  site.service.faults.add({ path: 'aggregates/*', status: 500 });
  await cards.getByRole('button', { name: '重新刷新' }).tap();
  await expect(cards).toContainText('加载失败，请检查网络');
  await expect(cards).toContainText('关系网络 · 2 位');
  await cards.getByRole('button', { name: '◆ 报价' }).tap();
  await expect(page.getByRole('dialog')).toContainText('报价');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await cards.locator('[data-person="小林"]').tap();
  // Only the first attempt fails. The button has to stay usable after the error, since the second
  // tap goes to the same one.
  site.service.faults.add({ path: 'initiatives/scan', status: 500, times: 1 });
  const draft = page.getByRole('dialog').getByRole('button', { name: '起草跟进' });
  await draft.tap();
  await expect(page.getByText('操作失败')).toBeVisible();
  await draft.tap();
  await expect(page.locator('.phone-view.active')).toHaveAttribute('data-proto-state', 'initiatives');
});

test('projects and the last days are listed below the memory; a failed read can be repeated', async ({ page, person, site }) => {
  // Four recordings are given, but the list below the memory shows three, so its limit is tested
  // as well.
  person.has({ title: '报价会', summary: '好' }, {}, {}, {});
  // Six projects are put straight into the account's work, and the button counts all of them.
  workOf(site.service.store.account(person.phone)).projects.push(
    ...Array.from({ length: 6 }, (_, index) => ({ name: `项目${index}`, confirmed_at: Date.now() })),
  );
  site.service.faults.add({ path: 'workspace/timeline', status: 500 });
  await person.open();
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-inline-host');
  const inline = page.locator('#kx-mem-inline-host');
  await expect(inline).toContainText('查看全部 6 个');
  // The projects appear although the timeline couldn't be read: each part fails on its own.
  await expect(inline).toContainText('加载失败');
  site.service.faults.clear();
  await inline.getByRole('button', { name: '重试' }).tap();
  await expect(inline.locator('[data-rec-id]')).toHaveCount(3);
  await shoot(page, 'inline');
  await inline.getByRole('button', { name: '查看全部 6 个' }).tap();
  await expect(page.locator('.phone-view.active')).toHaveAttribute('data-proto-state', 'projects');
});

test('the button for drafts begins a request in the chat, but doesn\'t replace a typed one', async ({ page, person }) => {
  person.has({ title: '报价会' });
  await person.open();
  await visit(page, 'agent');
  await showLegacy(page, 'kx-agx');
  const field = page.locator('#kx-chat-input');
  await page.locator('#kx-agx-draft').tap();
  // The tap puts the opening words of a request into the empty field, for the user to complete.
  await expect(field).toHaveValue('帮我起草一封对外邮件/消息：');
  await field.fill('给小林：');
  await visit(page, 'agent');
  // A second tap at the same place, just after the screen has changed, would be ignored.
  await page.locator('#kx-agx-draft').press('Enter');
  await expect(field).toBeFocused();
  // The field already held typed text, so the button only moves the focus there.
  await expect(field).toHaveValue('给小林：');
});

test('outside scripts fill the memory cards and reload displayed surfaces; hidden ones aren\'t read', async ({ page, person }) => {
  person.has({ people: ['小林'] });
  await person.open();
  await page.waitForFunction(() => '_renderMemPeople' in window.__kx_app);
  // Collects the path of every request from here on, so that the test can also show which reads
  // did not happen.
  const asked: string[] = [];
  page.on('request', (request) => asked.push(new URL(request.url()).pathname));
  // Calls the four functions that outside scripts use for reloading, and returns when all of them
  // have finished. It is used twice, with the surfaces hidden and then displayed.
  const renew = () =>
    page.evaluate(() =>
      Promise.all([
        window.__kx_app._renderMemInline(),
        window.__kx_app._renderAgent(),
        window.__kxAgentHomeReload(),
        window.__kxGraphLoad(),
      ]),
    );
  await renew();
  await settle(page);
  // After settle a late request would be in the list too. The dollar sign belongs to graph alone:
  // the other words may stand anywhere in the path.
  expect(asked.filter((path) => /timeline|artifacts|portrait|graph$/.test(path))).toEqual([]);
  await visit(page, 'memory');
  await showLegacy(page, 'kx-mem-cards', 'kx-mem-inline-host');
  const cards = page.locator('#kx-mem-cards');
  await expect(cards).toContainText('关系网络 · 1 位');
  await expect(page.locator('#kx-mem-tl')).toBeVisible();
  // The wait is set up before the reload, because a request sent earlier than the wait would be
  // missed.
  const again = page.waitForRequest('**/workspace/timeline');
  await renew();
  await again;
  await page.evaluate(() => window.__kx_app._renderMemPeople({ people: [{ name: '阿梅' }, { name: '老王' }] }));
  // The two people passed in by the script replace the one read from the service; they aren't
  // added to it.
  await expect(cards).toContainText('关系网络 · 2 位');
});
