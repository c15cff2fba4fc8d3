import type { Page } from '@playwright/test';
import { workOf } from '../local/service/agent';
import { interruption } from '../local/service/families/assistant';
import { drafted, drafts } from './drafted';
import { expect, storedSession, test } from './site';
import { frames, gate, settle, watchRequests } from './timing';

const card = (page: Page, subject: string) => page.locator('article', { hasText: new RegExp(`主题：(关于)?${subject}`) });

test('a text that was changed survives another decision and a killed page, and goes out as it reads', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价', 2);
  drafted(account, 'a', '合同');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const field = card(page, '合同').getByRole('textbox');
  // Nothing of a text is out of sight when it is let go, on small phones too.
  await page.setViewportSize({ width: 360, height: 640 });
  await field.fill('好'.repeat(200));
  expect(await field.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0);
  await field.fill('合同：改过');
  await page.getByRole('button', { name: /^确认发送：王总 · (关于)?报价$/ }).tap();
  await expect(card(page, '报价')).toHaveCount(0);
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：改过');
  // The same draft among the todos.
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await page.locator('[data-apr]').tap();
  await expect(page.locator('#od-apr-body')).toHaveText('合同：改过');
  await page.getByRole('button', { name: '不再需要' }).tap();
  await page.getByRole('dialog', { name: '不发送这份草稿？' }).getByRole('button', { name: '取消' }).tap();
  await page.getByRole('button', { name: '返回' }).last().tap();
  await expect(page.locator('#od-apr-body')).toBeHidden();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // The assistant writes it anew: both texts can be read, and either can go out.
  const older = workOf(account).runs.at(-1)!.pending_approvals!;
  drafted(account, 'a', '关于合同');
  drafted(account, 'a', '样品');
  older.push(...workOf(account).runs.pop()!.pending_approvals!);
  await page.reload();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：改过');
  await expect(card(page, '合同').getByText('关于合同：原文')).toBeVisible();
  await page.getByRole('button', { name: '改用 AI 的草稿' }).tap();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');
  // A word on something else of the older run doesn't bring its old text back.
  await card(page, '样品').getByRole('button', { name: '暂不发送' }).tap();
  await expect(card(page, '样品')).toHaveCount(0);
  await page.waitForLoadState('networkidle');
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');
  await page.reload();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');

  // A tap beside the mark doesn't take what the user has written.
  await card(page, '合同').getByRole('textbox').fill('合同：再改');
  await card(page, '合同').getByRole('button', { name: '暂不发送' }).tap();
  await page.getByRole('dialog', { name: '不发送这份草稿？' }).getByRole('button', { name: '取消' }).tap();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：再改');
  await card(page, '合同').getByRole('textbox').fill(' ');
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('正文不能为空')).toBeVisible();
  await card(page, '合同').getByRole('textbox').fill('合同：最后');
  // The mail goes out, and the user is told so although the answer is lost.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'reply', times: 1 });
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('没有需要二次确认的重要操作')).toBeVisible();
  expect(workOf(account).sent.map(({ body }) => body)).toEqual(['报价：原文', '合同：最后']);
});

test('the copies of a mail that went out are never offered again, also when the service could not be told', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会', summary: '谈了价格' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价', 2);
  drafted(account, 'a', '合同');
  const waiting = () => workOf(account).runs.flatMap(({ pending_approvals }) => pending_approvals).length;
  site.service.faults.add({ path: 'agent/approve-bulk', drop: 'request' });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(card(page, '报价')).toBeVisible();
  // One more is drafted while the user reads: it is shown before anything goes out, not offered afterwards.
  drafted(account, 'a', '报价');
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('草稿刚有更新')).toBeVisible();
  await expect(card(page, '报价')).toContainText('已归并 2 份重复草稿');
  // What is dropped with it can be read.
  await card(page, '报价').getByText('已归并 2 份').tap();
  await expect(card(page, '报价').getByText('报价：原文')).toHaveCount(2);
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect(card(page, '报价')).toHaveCount(0);
  // Told at last, the service can't drop them.
  site.service.faults.clear();
  site.service.faults.add({ path: 'agent/approve-bulk', status: 200, body: '{"ok":true,"data":{"results":[{"ok":false},{"ok":false}]}}' });
  for (let start = 0; start < 3; start++) {
    // Nor does it help to sign out and in again.
    if (start === 2) {
      await page.evaluate(() => window.KestroAuth.logout());
      const session = storedSession(site.service.store.startSession(account));
      await page.evaluate((stored) => void Object.assign(localStorage, stored), session);
      await page.reload();
      await page.waitForFunction(() => '__kxNavigateTo' in window);
      await page.evaluate(() => window.__kxNavigateTo('confirm'));
      await expect(card(page, '合同')).toBeVisible();
    }
    const told = page.waitForResponse(/approve-bulk/);
    await page.reload();
    await told;
    await expect(card(page, '合同')).toBeVisible();
    await expect(card(page, '报价')).toHaveCount(0);
  }
  expect(waiting()).toBe(3);
  // Nor on the recording's own page.
  await page.evaluate(() => window.__kxNavigateTo('summary'));
  await expect(page.locator('[data-zdt-draftrows] .t')).toHaveText(['邮件 · 合同']);
  // Nor among the todos, where a draft that belongs to no recording can be read, too.
  drafted(account, '', '发票');
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  for (const [row, text] of [[page.locator('[data-apr="a"]').last(), '合同：原文'], [page.locator('[data-apr=""]'), '发票：原文']] as const) {
    await row.tap();
    await expect(page.locator('#od-apr-body')).toHaveText(text);
    await page.getByRole('button', { name: '返回' }).last().tap();
    await expect(page.locator('#od-apr-body')).toBeHidden();
  }
  site.service.faults.clear();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect.poll(waiting).toBe(2);
});

test('of two tabs that let the same mail go, only the one whose text went out says so', async ({ page, person, site, context }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  const tabs = [page, await context.newPage()];
  await tabs[1]!.goto('/odalen/app/');
  for (const [index, tab] of tabs.entries()) {
    await tab.waitForFunction(() => '__kxNavigateTo' in window);
    await tab.evaluate(() => window.__kxNavigateTo('confirm'));
    await card(tab, '报价').getByRole('textbox').fill(`${index}`);
  }
  const line = gate();
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  const { sent } = workOf(account);
  await Promise.all(tabs.map((tab) => card(tab, '报价').getByRole('button', { name: '确认发送' }).dispatchEvent('click')));
  line.open();
  await expect.poll(() => sent.length).toBe(1);
  const winner = Number(sent[0]!.body);
  await expect(tabs[winner]!.getByText('已确认 ✓')).toBeVisible();
  await expect(card(tabs[1 - winner]!, '报价')).toHaveCount(0);
  await expect(tabs[1 - winner]!.getByText('已确认 ✓')).toBeHidden();
  expect(sent).toHaveLength(1);
});

test('a mail that is still going out when its answer is lost is waited for, not called failed, changed or let go again', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  let told = 0;
  await page.route('**/approve', (route) => (told++, route.abort()));
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect.poll(() => told).toBe(1);
  // Nor when the page is killed meanwhile.
  for (let start = 0; start < 2; start++) {
    await expect(card(page, '报价').getByText('没有收到回复，正在确认是否已发出…')).toBeVisible();
    await expect(card(page, '报价').getByRole('textbox')).not.toBeEditable();
    await card(page, '报价').locator('.actions button').last().dispatchEvent('click');
    if (start === 0) await page.reload();
  }
  workOf(account).runs[0]!.pending_approvals = [];
  await expect(page.getByText('这条已经处理过了')).toBeVisible();
  await expect(card(page, '报价')).toHaveCount(0);
  expect(told).toBe(1);
});

test('a mail whose answer was lost goes out with another text only once the first can no longer be on its way', async ({
  page, person, site, context,
}) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  await person.open();
  // Nor does it from a tab that was open before.
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  for (const tab of [page, other]) {
    await tab.waitForFunction(() => '__kxNavigateTo' in window);
    await tab.evaluate(() => window.__kxNavigateTo('confirm'));
    await expect(card(tab, '报价')).toBeVisible();
  }
  const told: string[] = [];
  await context.route('**/approve', (route) => (told.push(route.request().postDataJSON().edited_body), route.abort()));
  const letGo = () => card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await letGo();
  await expect.poll(() => told).toEqual(['报价：原文']);
  await expect(card(other, '报价').getByRole('textbox')).not.toBeEditable();
  await page.clock.setFixedTime(Date.now() + 61_000);
  await expect(card(page, '报价').getByRole('alert')).toContainText('操作失败：网络异常。');
  await card(page, '报价').getByRole('textbox').fill('改过');
  await letGo();
  await expect.poll(() => told).toEqual(['报价：原文', '改过']);
});

test('a mail that may be on its way is refused neither among the todos nor with all others', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  for (const subject of ['报价', '合同']) drafted(account, 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const refused: string[] = [];
  await page.route('**/agent/**', (route) => {
    const word = route.request().postDataJSON() as { approval_id: string; approved: boolean; items?: { approval_id: string }[] } | null;
    if (word?.approved) return route.abort();
    if (word) refused.push(...(word.items ?? [word]).map(({ approval_id }) => approval_id));
    return route.continue();
  });
  const isTold = page.waitForRequest(/approve$/);
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await isTold;
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await page.locator('[data-apr]').first().tap();
  await expect(page.locator('#od-apr-body')).toHaveText('报价：原文');
  await expect(page.getByRole('dialog').getByText('处理中…')).toBeVisible();
  await page.getByRole('button', { name: '不再需要' }).dispatchEvent('click');
  await page.reload();
  await page.waitForFunction(() => '__kxNavigateTo' in window);
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await page.getByRole('button', { name: '全部拒绝' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '全部拒绝' }).tap();
  await expect(page.getByText('已拒绝 1/1，另有 1 份可能正在发出')).toBeVisible();
  await expect(card(page, '报价')).toBeVisible();
  expect(refused).toEqual([`appr_${drafts}`]);
});

test('who has gone on hears that a mail did not go out', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  await page.clock.install();
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const line = gate();
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'request', until: line.opened });
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  line.open();
  await expect(async () => {
    await page.clock.runFor(1000);
    await expect(page.getByText('「报价」操作失败：网络异常。')).toBeVisible({ timeout: 100 });
  }).toPass();
});

test('who looks at another mail by now does not take it for the one that went out', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' }, { id: 'b', title: '供应商会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  drafted(site.service.store.account(person.phone), 'b', '合同');
  await person.open();
  const open = (id: string) => page.evaluate((of) => window.__kx_app.setActive(of).then(() => window.__kxNavigateTo('confirm')), id);
  await open('a');
  const line = gate();
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await open('b');
  await expect(card(page, '合同')).toBeVisible();
  line.open();
  await expect(page.getByText('「报价」已确认 ✓')).toBeVisible();
  // A slower role drafts the same once more: its user doesn't take it for the one that they have let go.
  drafted(site.service.store.account(person.phone), 'a', '报价');
  await open('a');
  await page.reload();
  await expect(card(page, '报价')).toContainText('请留意不要重复发送');
});

test('whoever signs in next hears nothing of the mails that were on their way', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  for (const subject of ['报价', '合同']) drafted(site.service.store.account(person.phone), 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const line = gate();
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  const isUnderWay = page.waitForRequest(/approve$/);
  // The second one waits for the first.
  for (const subject of ['报价', '合同']) await card(page, subject).getByRole('button', { name: '确认发送' }).tap();
  await isUnderWay;
  const texts = await page.evaluateHandle(async () => {
    await window.KestroAuth.logout();
    const said: (string | null)[] = [];
    const observer = new MutationObserver((changes) => said.push(...changes.map(({ target }) => target.textContent)));
    observer.observe(document.body, { childList: true, subtree: true, characterData: true });
    return said;
  });
  line.open();
  await expect.poll(() => workOf(site.service.store.account(person.phone)).sent.length).toBe(1);
  await settle(page);
  const said = (await texts.jsonValue()).join();
  expect(said).not.toMatch(/操作失败|已确认 ✓|已经处理过/);
  expect(workOf(site.service.store.account(person.phone)).sent).toHaveLength(1);
});

test('the second tap of a hasty hand lets no other mail go', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  for (const subject of ['报价', '合同', '样品']) drafted(site.service.store.account(person.phone), 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(page.locator('article')).toHaveCount(3);
  // Nor does one go that the assistant has written anew since it was read.
  const { runs, sent } = workOf(site.service.store.account(person.phone));
  for (const { pending_approvals } of runs) pending_approvals![0]!.preview!.details!.to = '李总';
  await page.getByRole('button', { name: '确认发送' }).first().tap();
  await expect(page.getByText('草稿刚有更新')).toBeVisible();
  await expect(page.locator('article').first()).toContainText('发给 李总');
  expect(sent).toEqual([]);
  await expect(page.locator('.phone-confirm-card')).not.toHaveCSS('pointer-events', 'none');

  const hit = await page.evaluate(async () => {
    const button = document.querySelector<HTMLElement>('article .primary')!;
    const { x, y } = button.getBoundingClientRect();
    button.click();
    while (document.querySelectorAll('article').length > 2) await new Promise(requestAnimationFrame);
    return document.elementFromPoint(x + 9, y + 9)?.closest('article')?.dataset.approval;
  });
  expect(hit).toBeUndefined();
});

test('the second tap lets no mail go either when what stands beside the user\'s own version goes', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  for (const subject of ['报价', '合同']) drafted(account, 'a', subject);
  await page.clock.install();
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const [mine, other] = [card(page, '报价'), card(page, '合同')];
  await mine.getByRole('textbox').fill('报价：改过');
  await mine.getByText('AI 写的草稿').tap();
  const cards = page.locator('.phone-confirm-card');
  await expect(cards).not.toHaveCSS('pointer-events', 'none');
  const line = gate();
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'request', until: line.opened });
  const top = () => other.evaluate((element) => (element as HTMLElement).offsetTop);
  const before = await top();
  await mine.getByRole('button', { name: '确认发送' }).tap();
  await expect(mine).toHaveAttribute('aria-busy', 'true');
  expect(await top()).toBe(before);
  line.open();
  await expect(async () => {
    await page.clock.runFor(1000);
    await expect(mine).toHaveAttribute('aria-busy', 'false', { timeout: 100 });
  }).toPass();

  const isOpenToTaps = await page.evaluate(() => {
    document.querySelector<HTMLElement>('details .button')!.click();
    return getComputedStyle(document.querySelector('.phone-confirm-card')!).pointerEvents !== 'none';
  });
  await expect(mine.getByRole('textbox')).toHaveValue('报价：原文');
  expect(isOpenToTaps).toBe(false);
});

test('drafting that is cut off half-way is waited for, not offered again', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会', people: ['王总'], todos: [{ title: '发报价', risk_level: 'L2' }] });
  const { runs } = workOf(site.service.store.account(person.phone));
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  interruption.afterEvents = 4;
  const draft = page.getByRole('button', { name: '让 AI 起草这些动作' });
  await expect(draft).toBeVisible();
  // What became of it is read once the run goes on.
  const line = gate();
  site.service.faults.add({ path: 'agent/runs', method: 'GET', until: line.opened });
  await draft.tap();
  await expect.poll(() => runs.length).toBe(1);
  delete interruption.afterEvents;
  const { pending_approvals } = runs[0]!;
  Object.assign(runs[0]!, { status: 'running', pending_approvals: [] });
  line.open();
  await settle(page);
  const working = page.getByText('AI 正在起草高风险动作…');
  await expect(working).toBeVisible();
  await page.reload();
  await expect(working).toBeVisible();
  Object.assign(runs[0]!, { status: 'awaiting_approval', pending_approvals });
  // Once it is sent, nobody is urged to have it drafted again.
  await card(page, '发报价').getByRole('button', { name: '确认发送' }).tap();
  const handled = page.getByText('AI 跑过了，没有需要二次确认的重要操作');
  await expect(handled).toBeVisible();
  await page.reload();
  await expect(handled).toBeVisible();

  // What was asked for in the chat comes to whoever waits for it here.
  const answer = gate();
  site.service.faults.add({ path: 'agent/chat/stream', until: answer.opened });
  const asked = page.waitForRequest(/chat\/stream/);
  await page.evaluate(() => window.__kxNavigateTo('chat'));
  await page.getByRole('textbox').fill('起草邮件');
  await page.getByRole('textbox').press('Enter');
  await asked;
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(handled).toBeVisible();
  answer.open();
  await expect(card(page, '发报价')).toBeVisible();
});

test('a service that is out of order is never taken for "nothing to confirm"', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  site.service.faults.add({ path: 'agent/runs', method: 'GET', status: 500, body: '{"ok":false}' });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(page.getByText('加载确认项失败')).toBeVisible();
  site.service.faults.clear();
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(card(page, '报价')).toBeVisible();
});

test('whatever is tapped and lost, in two tabs, each mail goes out at most once, as it last read, and never once it is refused', async ({
  page, person, site, context,
}) => {
  test.slow();
  person.has({ id: 'a', title: '客户会' }, { id: 'b', title: '供应商会' });
  const account = site.service.store.account(person.phone);
  await person.open();
  const tabs = [page, await context.newPage()];
  await tabs[1]!.goto('/odalen/app/');
  for (const tab of tabs) await tab.waitForFunction(() => '__kxNavigateTo' in window);
  const answered = tabs.map(watchRequests);
  /** What the service was told of each draft, also where it never heard it. */
  const told = new Map<string, Set<boolean>>();
  context.on('request', (request) => {
    const word =
      request.method() === 'POST' &&
      /approve/.test(request.url()) &&
      (request.postDataJSON() as { approval_id: string; approved: boolean; items?: { approval_id: string; approved: boolean }[] });
    for (const { approval_id, approved } of word ? (word.items ?? [word]) : [])
      told.set(approval_id, (told.get(approval_id) ?? new Set()).add(approved));
  });
  /** What stood on the card when it was last let go. */
  const lastSeen = new Map<string, string[]>();
  let state = 7 + test.info().repeatEachIndex;
  const roll = (sides: number) => (state = (state * 48_271) % 2_147_483_647) % sides;
  const done = { edit: 0, approve: 0, decline: 0, all: 0, hub: 0, open: 0, lose: 0 };
  const ways = ['open', 'lose', 'lose', 'edit', 'edit', 'approve', 'approve', 'approve', 'approve', 'decline', 'hub', 'all'] as const;

  for (let step = 0; step < 80; step++) {
    if (step % 15 === 0) {
      for (const record of ['a', 'b']) for (const copies of [1, 1, 2, 1, 3]) drafted(account, record, `事项${drafts}`, copies);
    }
    const tab = tabs[roll(2)]!;
    const way = ways[roll(ways.length)]!;
    if (way === 'all' && roll(3)) continue;
    if (way === 'lose') {
      done.lose++;
      site.service.faults.add({ path: 'agent/*', drop: roll(2) ? 'reply' : 'request', times: 1 + roll(2), delayMs: roll(3) * 50 });
      continue;
    }
    if (way === 'open' || (way !== 'hub' && (await tab.locator('article').count()) === 0)) {
      done.open++;
      await tab.evaluate((id) => void window.__kx_app.setActive(id).then(() => window.__kxNavigateTo('confirm')), roll(2) ? 'a' : 'b');
      await frames(tab, roll(3) * 6);
      continue;
    }
    // One step in the page, so that what is read is what is tapped.
    const tapped = await tab.evaluate(async ([dice, what, text]) => {
      const confirm = () => document.querySelector<HTMLElement>('.kx-cfm-ok')?.click();
      const pause = () => new Promise((resolve) => setTimeout(resolve, 150));
      if (what === 'hub') {
        window.__kxNavigateTo('todohub');
        await pause();
        document.querySelector<HTMLElement>('[data-apr]')?.click();
        await pause();
        document.querySelector<HTMLElement>('.draft-page .quiet')?.click();
        confirm();
        await pause();
        window.__kxNavigateTo('confirm');
        return {};
      }
      if (what === 'all') {
        document.querySelector<HTMLElement>('.bulk button')?.click();
        confirm();
        return {};
      }
      const articles = document.querySelectorAll<HTMLElement>('article:not([aria-busy="true"]):not([data-gone])');
      const article = articles[dice % articles.length];
      const field = article?.querySelector('textarea');
      if (!article || !field) return undefined;
      if (what === 'edit') {
        field.value = text;
        field.dispatchEvent(new Event('input', { bubbles: true }));
      } else {
        const [decline, approve] = article.querySelectorAll<HTMLElement>('.actions button');
        const button = what === 'approve' ? approve! : decline!;
        button.click();
        confirm();
        button.click();
      }
      return { id: article.dataset.approval!, text: field.value };
    }, [roll(1000), way, `改 ${step}`] as const);
    if (!tapped) continue;
    done[way]++;
    if (way === 'approve') lastSeen.set(tapped.id!, [...(lastSeen.get(tapped.id!) ?? []), tapped.text!]);
    await frames(tab, roll(4) * 2);
  }
  site.service.faults.clear();
  for (const all of answered) await all();
  const { sent, runs } = workOf(account);
  console.log(`80 steps: ${JSON.stringify(done)}; ${sent.length} mails went out`);
  expect(sent.length).toBeGreaterThan(5);
  const actions = sent.map(({ subject }) => subject.replace(/^关于/, ''));
  expect(new Set(actions).size, 'each action once').toBe(actions.length);
  for (const { approvalId, body } of sent) expect(lastSeen.get(approvalId)).toContain(body);
  expect([...told].filter(([, words]) => words.size > 1), 'nothing is both let go and refused').toEqual([]);

  // What the page knows at the end is what the service did.
  for (const record of ['a', 'b']) {
    await page.evaluate((id) => window.__kx_app.setActive(id).then(() => window.__kxNavigateTo('confirm')), record);
    await answered[0]!();
    const waiting = runs
      .filter(({ record_id }) => record_id === record)
      .flatMap(({ pending_approvals }) => pending_approvals!.map(({ id }) => id));
    const shown = await page
      .locator('article[data-approval]')
      .evaluateAll((articles) => articles.map((article) => (article as HTMLElement).dataset.approval!));
    expect(shown.filter((id) => !waiting.includes(id))).toEqual([]);
  }
  const known = await page.evaluate(() =>
    Object.keys(localStorage)
      .filter((key) => key.includes(': draft '))
      .map((key) => [key.split(' ').at(-1)!, (JSON.parse(localStorage[key] as string) as { state: string }).state] as const),
  );
  const isSent = (id: string) => sent.some(({ approvalId }) => approvalId === id);
  expect(known.filter(([id, word]) => (word === 'sent') !== isSent(id))).toEqual([]);
});
