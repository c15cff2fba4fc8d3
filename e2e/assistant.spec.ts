import type { Page } from '@playwright/test';
import { carryOut, workOf } from '../local/service/agent';
import { interruption } from '../local/service/families/assistant';
import { speech } from '../local/service/sockets';
import { sentenceOf } from '../local/service/tones';
import { drafted } from './drafted';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { answerTo, gate, settle, watchRequests } from './timing';
import { giveVoice, speak } from './voice';

/**
 * Switches the screen through the page's own function, so a test doesn't depend on which buttons
 * the current screen offers. The function must exist already: a tab that was opened without
 * `person.open` has to wait for it first.
 */
const go = (page: Page, view: string) => page.evaluate((to) => window.__kxNavigateTo(to), view);

/**
 * Gives the calendar day in Shanghai, `ahead` days from now, as year-month-day, which is how the
 * Swedish locale writes dates. At 17:00 UTC on the 1st it is already 01:00 on the 2nd there, so
 * `day(0)` gives the 2nd and `day(-1)` the 1st, whatever the time zone of the machine. Shanghai
 * has no summer time, so steps of 24 hours never skip or repeat a day.
 */
const day = (ahead: number) => new Date(Date.now() + ahead * 86_400_000).toLocaleDateString('sv', { timeZone: 'Asia/Shanghai' });

// Screens that are opened without a network must have been fetched before.
test.use({ fetchesAhead: true });

test('without a network, the assistant tab and the todos show stored data at once; new data follows when it returns', async ({
  page, person, site,
}) => {
  person.has({ title: '周一例会', todos: [{ title: '写周报', owner: '我' }] });
  await person.open();
  await page.waitForFunction(() => localStorage.getItem('od_ag_cache_v1')?.includes('写周报'));
  site.service.faults.add({ path: '*', drop: 'request' });
  await page.goto('/odalen/app/');
  await page.waitForFunction(() => 'sendChat' in window.__kx_app);
  // Measured inside the page, so that the messages between test and browser don't add to the time.
  // The loop looks once per frame, which makes the result exact to about one frame.
  const ms = await page.evaluate(async () => {
    const tapped = performance.now();
    document.querySelector<HTMLElement>('.phone-bottombar [data-proto-go="agent"]')!.click();
    while (!document.querySelector('#od-ag-top')?.textContent?.includes('写周报')) await new Promise(requestAnimationFrame);
    return performance.now() - tapped;
  });
  console.log(`feed from its snapshot: ${Math.round(ms)} ms`);
  expect(ms).toBeLessThan(1000);
  // The device stores only a few todos: they are listed, but not counted.
  await go(page, 'todohub');
  await page.getByRole('button', { name: '以后' }).tap();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeVisible();
  await expect(page.getByRole('button', { name: '待办没有更新' })).toBeVisible();
  // The pattern is anchored and allows only white space between the four labels, so a count such
  // as “以后 1” would fail it.
  await expect(page.locator('.od-th-filters')).toHaveText(/^\s*今天\s*本周\s*以后\s*已办\s*$/);
  await page.getByRole('button', { name: '已办' }).tap();
  await expect(page.getByText('加载失败')).toBeVisible();
  await go(page, 'agent');
  await expect(page.locator('#od-ag-top')).toContainText('写周报');
  await page.reload();
  await expect(page.locator('#od-ag-top')).toContainText('写周报');
  // New todos appear when the network returns, without a tap.
  person.has({ title: '周二例会', todos: [{ title: '发报价', owner: '我' }] });
  site.service.faults.clear();
  // The browser's own connection was never cut, only the service's replies, so the browser
  // wouldn't fire this event by itself.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect(page.locator('#od-ag-top')).toContainText('发报价');
});

test('a ticked todo is done on all screens, can be reopened, and is sent again if the page ends first', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '周一例会', summary: '好', todos: [{ title: '写周报', due: day(0) }, { title: '订会议室', due: day(0) }] });
  await person.open();
  await go(page, 'todohub');
  await page.getByRole('checkbox', { name: '写周报' }).tap();
  await page.getByRole('checkbox', { name: '订会议室' }).tap();
  await expect(page.getByText('今天 0 件')).toBeVisible();
  // Each todo has its own toast, which comes with the service's reply: the first one's must be gone.
  const { final } = site.service.store.account(person.phone).records[0]!;
  await expect.poll(() => final.metadata?.todo_status).toMatchObject({ 0: 'done', 1: 'done' });
  await settle(page);
  await page.getByRole('button', { name: '撤销' }).tap();
  await expect(page.getByText('今天 1 件')).toBeVisible();
  await expect(page.getByRole('checkbox', { name: '订会议室' })).not.toBeChecked();
  await page.getByRole('button', { name: '已办' }).tap();
  await page.getByRole('button', { name: '写周报', exact: true }).tap();
  await page.getByRole('button', { name: '标为未完成' }).tap();
  await expect(page.getByText('今天 2 件')).toBeVisible();
  await page.getByRole('button', { name: /^今天/ }).tap();
  await page.getByRole('checkbox', { name: '写周报' }).tap();
  await expect(page.getByText('今天 1 件')).toBeVisible();
  await page.getByText('订会议室').tap();
  await page.getByRole('button', { name: '提醒我' }).tap();
  await expect(page.getByRole('button', { name: '到期前一天' })).toContainText('改期后才会提醒');
  await page.getByRole('button', { name: '关闭' }).tap();
  await page.getByRole('button', { name: '订会议室', exact: true }).tap();
  await page.getByRole('button', { name: '查看来源' }).tap();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeChecked();
  const room = page.getByRole('checkbox', { name: '订会议室' });
  await expect(room).not.toBeChecked();
  // The page is killed before the service has carried out the change. A killed page removes nothing from its storage.
  const line = gate();
  // The request is held until the gate opens and is then lost before the service acts on it. With
  // `times: 1` the loss is confined to this attempt: the one that the next page sends gets
  // through, which the final poll proves.
  const isSent = site.service.faults.add({ path: 'workspace/todos/*', method: 'POST', drop: 'request', until: line.opened, times: 1 }).hit;
  await room.tap();
  await isSent;
  // A reload, unlike a kill, lets the old page run its handlers for the failed request, and these
  // could clear what it has stored. The replacement ends with the old page, so `removeItem` works
  // normally again after the reload.
  await page.evaluate(() => (Storage.prototype.removeItem = () => undefined));
  await page.reload();
  line.open();
  await expect.poll(() => final.metadata?.todo_status).toMatchObject({ 1: 'done' });
});

test('changes of a todo that a reload has interrupted are sent by the next page, before those made there', async ({ page, person, site }) => {
  person.has({ title: '周一例会', todos: [{ tid: 't', title: '写周报', due: day(-1) }] });
  await person.open();
  await page.waitForFunction(() => localStorage.getItem('od_ag_cache_v1')?.includes('写周报'));
  const asked: unknown[] = [];
  page.on('request', (request) => request.url().includes('/todos/t/') && asked.push(request.postDataJSON()));
  const change = async (name: string) => {
    await go(page, 'todohub');
    await page.getByRole('button', { name: '写周报', exact: true }).tap();
    await page.getByRole('button', { name }).tap();
  };
  const line = gate();
  // Unlike a fault with `times`, this one stays until it is cleared, so the page after the reload
  // can't deliver its changes at first either.
  const isSent = site.service.faults.add({ path: 'workspace/todos*', drop: 'request', until: line.opened }).hit;
  await change('下周');
  await isSent;
  await page.reload();
  await change('明天');
  site.service.faults.clear();
  line.open();
  const { final } = site.service.store.account(person.phone).records[0]!;
  await expect.poll(() => final.todos).toMatchObject([{ due: day(1) }]);
  // The first entry was sent by the first page, the second is the same change repeated by the next
  // page, and the third is the one made there. If the last two were swapped, the older choice of
  // next week would overwrite tomorrow. The lengths of the arrays are compared too, so a further
  // request would fail the test.
  expect(asked).toMatchObject([{ due: day(7) }, { due: day(7) }, { due: day(1) }]);
});

test('the list of today shows five todos first, and the others after a tap; later ones name their day and recording', async ({
  page, person,
}) => {
  const old = Array.from({ length: 6 }, (_, index) => ({ title: `旧事${index}`, due: day(-9) }));
  person.has({ title: '周一例会', todos: [...old, { title: '写周报', due: day(0) }, { title: '发报价', owner: '我', due: day(20) }] });
  await person.open();
  await go(page, 'todohub');
  await expect(page.getByRole('checkbox')).toHaveCount(5);
  await page.getByRole('button', { name: '还有 2 件' }).tap();
  await expect(page.getByRole('checkbox')).toHaveCount(7);
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeVisible();
  // The next todo stays where the finger expects it.
  const next = page.getByRole('checkbox', { name: '旧事1' });
  const place = await next.boundingBox();
  await page.getByRole('checkbox', { name: '旧事0' }).tap();
  await expect(page.getByRole('checkbox', { name: '旧事0' })).toBeChecked();
  expect(await next.boundingBox()).toEqual(place);
  await page.getByRole('button', { name: '以后 1' }).tap();
  await expect(page.getByRole('listitem')).toHaveText(/发报价\s+\d+月\d+日 到期 · 周一例会/);
});

test('drafts that are too old for the list of todos are counted there, and found among the messages', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  // The screen lists at most 50 drafts, so 52 leave two for the button below.
  for (let index = 0; index < 52; index++) drafted(site.service.store.account(person.phone), 'a', `报价${index}`);
  await person.open();
  await go(page, 'todohub');
  await expect(page.locator('[data-apr]')).toHaveCount(50);
  await page.getByRole('button', { name: '另有 2 份更早的草稿' }).tap();
  await expect(page.getByRole('dialog', { name: '消息中心' })).toBeVisible();
});

test('new users are led to their todos, which have no day; a slip can be reopened among many done ones', async ({ page, person }) => {
  const todos = Array.from({ length: 34 }, (_, index) => ({ title: `事${index}` }));
  // The status is stored by position: 0 to 30 are done, while 31, 32 and 33 are open. As these
  // three have no due date, the list of today is empty and points to the 3 under 以后.
  person.has({ title: '周一例会', todos, metadata: { todo_status: Object.fromEntries(todos.slice(0, 31).map((_, index) => [index, 'done'])) } });
  await person.open();
  await go(page, 'todohub');
  await expect(page.getByText('这里空空如也 · 「以后」有 3 件')).toBeVisible();
  await page.getByRole('button', { name: '去看看' }).tap();
  await page.getByRole('checkbox', { name: '事33' }).tap();
  await expect(page.getByText('已完成')).toBeVisible();
  const read = answerTo(page, /workspace\/todos$/);
  await page.evaluate(() => window.__kxTodoHubReload());
  await read;
  await page.getByRole('button', { name: '已办' }).tap();
  await expect(page.getByRole('listitem').first()).toContainText('事33');
});

test('postponing a todo can be undone, also after the first attempt to undo it has failed', async ({ page, person, site }) => {
  person.has({ title: '周一例会', todos: [{ title: '写周报', due: day(0) }] });
  await person.open();
  await go(page, 'todohub');
  await page.getByRole('button', { name: '写周报', exact: true }).tap();
  await page.getByRole('button', { name: '推迟处理' }).tap();
  await expect(page.getByText('已推迟')).toBeVisible();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toHaveCount(0);
  site.service.faults.add({ path: 'workspace/todos/*', method: 'POST', status: 500, times: 1 });
  await page.getByRole('button', { name: '撤销' }).tap();
  await expect(page.getByText('操作失败，请重试')).toBeVisible();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toHaveCount(0);
  await page.getByRole('button', { name: '撤销' }).tap();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeVisible();
});

test('todos that could not be read are shown as an error, not as an empty list', async ({ page, person, site }) => {
  person.has({ title: '周一例会', todos: [{ title: '写周报', due: day(0) }] });
  // Set before the app opens, so the list has never been read and there is no older data to fall
  // back on. The body is HTML, so the page must also cope with a reply that isn't JSON.
  site.service.faults.add({ path: 'workspace/todos', status: 502, body: '<h1>502</h1>' });
  await person.open();
  await go(page, 'agent');
  await expect(page.getByRole('button', { name: '待处理事项没有加载出来 · 点此重试' })).toBeVisible();
  await go(page, 'todohub');
  await expect(page.getByText('加载失败')).toBeVisible();
  site.service.faults.clear();
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(page.getByRole('checkbox', { name: '写周报' })).toBeVisible();
  // The list of projects reads again by itself when the network returns.
  site.service.faults.add({ path: 'workspace/projects', status: 502, body: '' });
  await go(page, 'projects');
  await expect(page.getByText('加载失败')).toBeVisible();
  site.service.faults.clear();
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect(page.getByText('还没有项目')).toBeVisible();
});

test('deleting a recording removes its todos and drafts from the assistant tab at once', async ({ page, person, site }) => {
  person.has(
    { id: 'a', title: '客户会', todos: [{ title: '发报价', due: day(0) }] },
    { id: 'b', title: '周一例会', todos: [{ title: '写周报', due: day(0) }] },
  );
  const account = site.service.store.account(person.phone);
  carryOut(account, { prompt: '起草邮件', record: account.records[0]!.final });
  await person.open();
  await go(page, 'agent');
  const matters = page.locator('#od-ag-top');
  await expect(matters).toContainText('发报价');
  await page.evaluate(() => window.__kx_app.setActive('a').then(() => window.__kxNavigateTo('summary')));
  // `deleteRecord` may be added some time after the recording's screen has been asked for, so
  // calling it straight away could fail.
  await page.waitForFunction(() => 'deleteRecord' in window.__kx_app);
  // The rows must go before the service has returned a new list.
  const line = gate();
  site.service.faults.add({ path: 'workspace/*', until: line.opened });
  await page.evaluate(() => window.__kx_app.deleteRecord(window.__kx_app.activeRecord!));
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).tap();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await go(page, 'agent');
  await expect(matters).toHaveText(/^\s*写周报\s*未指派 · 指给我\s*$/);
  await expect(page.locator('#od-ag-thlink')).toHaveText('待办中心 · 1');
  await go(page, 'todohub');
  await expect(page.locator('.od-th-list')).toHaveText(/^\s*写周报\s*未指派 · 指给我\s*$/);
  line.open();
});

test('after a todo is ticked with the keyboard, the focus moves to the next one', async ({ page, person }) => {
  person.has({ title: '周一例会', todos: ['写周报', '订会议室', '发报价'].map((title) => ({ title, due: day(0) })) });
  await person.open();
  await go(page, 'todohub');
  const row = (title: string) => page.getByRole('listitem').filter({ hasText: title });
  await page.getByRole('checkbox', { name: '订会议室' }).press('Space');
  await expect(row('订会议室')).toHaveCount(0);
  await expect(row('发报价')).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(page.getByRole('checkbox', { name: '发报价' })).toBeFocused();
});

test('a tap just after a ticked todo has left the list does not hit the one that takes its place', async ({ page, person }) => {
  person.has({ title: '周一例会', todos: ['写周报', '订会议室', '发报价', '约王总'].map((title) => ({ title, owner: '我', due: day(0) })) });
  await person.open();
  for (const view of ['todohub', 'agent']) {
    await go(page, view);
    const boxes = page.getByRole('checkbox', { name: '完成：' });
    const [first, next] = [boxes.first(), boxes.nth(1)];
    const name = (await first.getAttribute('aria-label'))!;
    // The place of the second box, where a user would tap next. With rows A, B, C, ticking A moves
    // B up to A's place and C to B's, so a tap meant for B would hit C.
    const { x, y } = (await next.boundingBox())!;
    // Begins before the tap and looks at each change, not by frames: taps are ignored only for a moment.
    const hit = page.evaluate(async ([label, left, top]) => {
      // Screens that aren't shown may still hold a box with the same label. `offsetParent` is null
      // for boxes that aren't rendered, so these don't count.
      const isShown = () => [...document.querySelectorAll<HTMLElement>(`[aria-label="${label}"]`)].some((box) => box.offsetParent);
      await new Promise<void>((resolve) => {
        new MutationObserver(() => isShown() || resolve()).observe(document.body, { childList: true, subtree: true });
      });
      return document.elementFromPoint(left + 9, top + 9)?.closest('.od-r')?.textContent;
    }, [name, x, y] as const);
    await first.tap();
    // Nothing of a row may be found at that point. If one is found, the failure shows its text,
    // and `view` tells on which screen it happened.
    expect(await hit, view).toBeUndefined();
  }
});

// The reply comes before the second tap, or after it.
for (const delayMs of [350, 700]) test(`who taps “delete” again and again deletes one todo, if the service takes ${delayMs} ms`, async ({
  page, person, site,
}) => {
  person.has({ title: '周一例会', todos: Array.from({ length: 20 }, (_, index) => ({ title: `第${index}件`, owner: '我', due: day(9) })) });
  await person.open();
  await go(page, 'todohub');
  await page.getByRole('button', { name: '以后 20' }).tap();
  await page.getByRole('button', { name: '第0件', exact: true }).tap();
  // The place is read once and then tapped by coordinates. A locator would wait for a button of
  // that name, but an impatient finger hits whatever has come to lie there after the sheet has
  // closed.
  const { x, y } = (await page.getByRole('button', { name: '删除' }).boundingBox())!;
  site.service.faults.add({ path: 'workspace/todos/*', method: 'POST', delayMs });
  // Six taps, 500 ms apart. A reply after 350 ms arrives before the second tap, one after 700 ms
  // between the second and the third. In both cases the count must fall from 20 to exactly 19.
  for (let taps = 0; taps < 6; taps++) {
    await page.touchscreen.tap(x + 30, y + 20);
    await page.waitForTimeout(500);
  }
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(page.getByRole('button', { name: '以后 19' })).toBeVisible();
});

test('a tap on a todo just after a draft above it has left the list does not hit the next one', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会', todos: Array.from({ length: 7 }, (_, index) => ({ title: `第${index}件`, owner: '我', due: day(0) })) });
  const account = site.service.store.account(person.phone);
  carryOut(account, { prompt: '起草邮件' });
  await person.open();
  await go(page, 'todohub');
  await expect(page.locator('[data-apr]')).toBeVisible();
  await page.getByRole('button', { name: '还有 2 件' }).tap();
  const { x, y } = (await page.getByRole('checkbox', { name: '第5件' }).boundingBox())!;
  // Takes the waiting draft away in the service. The page keeps its row until it reads the list
  // again.
  workOf(account).runs[0]!.pending_approvals = [];
  const hit = await page.evaluate(async ([left, top]) => {
    const isGone = new Promise<void>((resolve) => {
      new MutationObserver(() => document.querySelector('[data-apr]') || resolve()).observe(document.body, { childList: true, subtree: true });
    });
    // Not awaited: the point must be checked at the moment when the draft's row goes, while taps
    // are still ignored. By the end of the whole reload that moment could have passed. The
    // observer is already in place at this line.
    void window.__kxTodoHubReload();
    await isGone;
    return document.elementFromPoint(left + 9, top + 9)?.closest('.od-r')?.textContent;
  }, [x, y] as const);
  expect(hit).toBeUndefined();
});

test('a tap on a todo just after new minutes have put another one in its place does not hit that one', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会', todos: ['写周报', '订会议室', '发报价'].map((title) => ({ title, owner: '我', due: day(0) })) });
  // Installed before the app opens, so that the app's timers run on this clock and the two minutes
  // below pass at once.
  await page.clock.install();
  await person.open();
  const { final } = site.service.store.account(person.phone).records[0]!;
  for (const view of ['todohub', 'agent']) {
    await go(page, view);
    const first = page.getByRole('checkbox', { name: '完成：' }).first();
    const name = (await first.getAttribute('aria-label'))!;
    const { x, y } = (await first.boundingBox())!;
    await setHidden(page, true);
    await page.clock.runFor(120_000);
    // Reverses the service's own array while the page is hidden, so the change is found only when
    // it reads again. The first row turns from 写周报 into 发报价. On the second screen the array is
    // turned back, and the first row changes again.
    final.todos!.reverse();
    const hit = page.evaluate(async ([label, left, top]) => {
      await new Promise<void>((resolve) => {
        const look = () => {
          const shown = [...document.querySelectorAll<HTMLElement>('.od-r .tick')].find((box) => box.offsetParent);
          if (shown && shown.ariaLabel !== label) resolve();
        };
        new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
      });
      return document.elementFromPoint(left + 9, top + 9)?.closest('.od-r')?.textContent;
    }, [name, x, y] as const);
    await setHidden(page, false);
    expect(await hit, view).toBeUndefined();
  }
});

test('a question in the chat is asked once, even if it is tapped twice, or again during a slow reply', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  await page.clock.install();
  await person.open();
  await go(page, 'chat');
  await page.getByRole('button', { name: '总结风险' }).dblclick();
  const answers = page.locator('.kx-chat-asst');
  await expect(answers).toContainText('示例回答');
  // The same array is checked again further down. It grows in place, so it also shows the runs of
  // the later questions.
  const { runs } = workOf(site.service.store.account(person.phone));
  expect(runs).toHaveLength(1);

  // A double tap after a failure repeats the failed question once.
  interruption.afterEvents = 2;
  const other = page.getByRole('button', { name: '提取待办' });
  await other.tap();
  await expect(answers.last()).toContainText('回复中断');
  // As long as this is set, answers are cut off, in later tests of the same process too.
  delete interruption.afterEvents;
  await page.clock.runFor(600);
  await other.dblclick();
  await expect(answers.last()).toContainText('示例回答');
  // The retry takes the place of the broken answer instead of adding a third one, and it continues
  // the run of the failed question, so there are two answers and two runs.
  await expect(answers).toHaveCount(2);
  expect(runs).toHaveLength(2);

  // A later tap, while the reply is still awaited.
  const line = gate();
  site.service.faults.add({ path: 'agent/chat/stream', until: line.opened });
  const slow = page.getByRole('button', { name: '谁负责未兑现' });
  await slow.tap();
  // 700 ms is longer than a double tap, so what stops the second tap must be the answer that is
  // still awaited.
  await page.clock.runFor(700);
  await slow.tap();
  await settle(page);
  line.open();
  await expect(answers.last()).toContainText('示例回答');
  await expect(answers).toHaveCount(3);
});

test('todos that are new after an answer in the chat appear when the user returns to the assistant tab', async ({ page, person }) => {
  person.has({ title: '周一例会', todos: [{ title: '写周报', due: day(0) }] });
  const allAnswered = watchRequests(page);
  await person.open();
  await go(page, 'agent');
  await expect(page.locator('#od-ag-top')).toContainText('写周报');
  await allAnswered();
  await go(page, 'chat');
  person.has({ title: '周二例会', todos: [{ title: '发报价', due: day(0) }] });
  await page.getByRole('button', { name: '总结风险' }).tap();
  await expect(page.locator('.kx-chat-asst')).toContainText('示例回答');
  await expect(page.locator('.kx-chat-asst')).toHaveAttribute('aria-busy', 'false');
  await go(page, 'agent');
  await expect(page.locator('#od-ag-top')).toContainText('发报价', { timeout: 5000 });
});

test('an answer leads to its source and to its drafts, also where the ids of recordings are numbers', async ({ page, person }) => {
  // Ids made of digits can turn into numbers where they are parsed, and `'2' === 2` is false. A
  // link that compared them like that wouldn't find its recording.
  person.has({ id: '1', title: '周一例会' }, { id: '2', title: '客户会', summary: '谈了报价' });
  await person.open();
  await go(page, 'chat');
  await page.getByRole('textbox').fill('起草邮件');
  await page.getByRole('textbox').press('Enter');
  await page.getByRole('button', { name: '查看待确认' }).tap();
  await expect(page.getByRole('button', { name: /^确认发送/ })).toBeVisible();
  await page.goBack();
  await page.getByRole('button', { name: '《客户会》' }).tap();
  await expect(page.getByText('谈了报价').first()).toBeVisible();
});

test('an answer that breaks off after any number of events is completed by a retry, without a second run', async ({
  page, person, site,
}) => {
  // Triples the time limit, since the loop asks eleven questions and may have to repeat each of
  // them.
  test.slow();
  person.has({ title: '周一例会', summary: '好' });
  await page.clock.install();
  await person.open();
  await go(page, 'chat');
  const runs = () => workOf(site.service.store.account(person.phone)).runs.length;
  const last = page.locator('.kx-chat-asst').last();
  let asked = 0;
  // Long enough for a step, some text, the final answer and what follows it.
  for (const afterEvents of [0, 1, 2, 4, 5, 6, 7, 9, 12, 13, 14]) {
    interruption.afterEvents = afterEvents;
    await page.getByRole('textbox').fill(`总结 ${++asked}`);
    await page.getByRole('textbox').press('Enter');
    // Without this, `last` could still be the previous answer, which is no longer busy, and the
    // next check would pass before the new answer exists.
    await expect(page.locator('.kx-chat-asst')).toHaveCount(asked);
    await expect(last).toHaveAttribute('aria-busy', 'false');
    delete interruption.afterEvents;
    const again = last.getByRole('button', { name: '重试当前问题' });
    // `isVisible` doesn't wait, which is enough because the answer has ended by now. If the cut
    // came too late to matter, there is no button and the answer must already be complete.
    if (await again.isVisible()) {
      // By its button, or by sending the same question again.
      if (asked % 2) await again.tap();
      else {
        // Sooner, it would be ignored as a double tap.
        await page.clock.runFor(600);
        await page.getByRole('textbox').fill(`总结 ${asked}`);
        await page.getByRole('textbox').press('Enter');
      }
    }
    await expect(last, `cut after ${afterEvents} events`).toContainText(`你问的是：“总结 ${asked}”。好`);
    await expect(last).toHaveAttribute('aria-busy', 'false');
    // One run for each question so far, whether it was repeated or not. A retry that started
    // afresh would make the count exceed `asked`.
    expect(runs(), `cut after ${afterEvents} events`).toBe(asked);
  }
});

test('a question that is asked again after its last retry has failed starts no second run', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  await page.clock.install();
  await person.open();
  await go(page, 'chat');
  const answer = page.locator('.kx-chat-asst');
  interruption.afterEvents = 2;
  const ask = page.getByRole('button', { name: '总结风险' });
  await ask.tap();
  // The question and both retries are cut off after two events. The second retry uses up the
  // limit, so the question can then only be asked anew, and that must still continue the first
  // run.
  for (let retries = 0; retries < 2; retries++) {
    const hasEnded = answerTo(page, /chat\/stream/);
    await page.getByRole('button', { name: '重试当前问题' }).tap();
    // The button may stay for a moment, but does nothing until the retry has ended.
    await hasEnded;
    await settle(page);
  }
  await expect(answer).toContainText('已达到本次重试上限');
  delete interruption.afterEvents;
  // Sooner, it would be ignored as a double tap.
  await page.clock.runFor(600);
  await ask.tap();
  await expect(answer).toContainText('示例回答');
  expect(workOf(site.service.store.account(person.phone)).runs).toHaveLength(1);
});

test('questions whose answers were not shown before a reload stay in the chat; asked again, they start no second run', async ({
  page, person, site,
}) => {
  person.has({ title: '周一例会' });
  await page.clock.install();
  await person.open();
  await go(page, 'chat');
  const field = page.getByRole('textbox');
  const answers = page.locator('.kx-chat-asst');
  const ask = async (question: string) => {
    await field.fill(question);
    await field.press('Enter');
    await expect(field).toHaveValue('');
  };
  const { runs } = workOf(site.service.store.account(person.phone));
  // The service carries the questions out, but its replies are lost. With `times: 3` each question
  // uses the fault once, and the repeated ones below are answered.
  site.service.faults.add({ path: 'agent/chat/stream', drop: 'reply', delayMs: 5000, times: 3 });
  for (const question of ['谁负责报价？', '什么时候交？', '谁来讲？']) await ask(question);
  await field.fill('在哪里');
  // The runs must exist before the reload, or there would be nothing for the repeated questions to
  // continue. The text typed above remains unsent and must survive the reload as well.
  await expect.poll(() => runs.length).toBe(3);
  await page.reload();
  await expect(page.locator('.kx-chat-user')).toHaveText(['谁负责报价？', '什么时候交？', '谁来讲？']);
  await expect(field).toHaveValue('在哪里');

  // Sent again as text, or by its button, a question continues its run: the assistant does nothing twice.
  // Sooner, it would be ignored as a double tap.
  await page.clock.runFor(600);
  await ask('谁负责报价？');
  // Asking again moves the question to the end: the order becomes 什么时候交？, 谁来讲？, 谁负责报价？. That is
  // why the first retry button now belongs to 什么时候交？, and only 谁来讲？ is left unanswered for the
  // next reload.
  await expect(answers.last()).toContainText('你问的是：“谁负责报价？”');
  await answers.first().getByRole('button', { name: '重试当前问题' }).tap();
  await expect(answers.first()).toContainText('你问的是：“什么时候交？”');
  await expect(page.locator('.kx-chat-asst[aria-busy="true"]')).toHaveCount(0);
  expect(runs).toHaveLength(3);
  await page.reload();
  await expect(page.locator('.kx-chat-user')).toHaveText(['谁来讲？']);

  // An answer that comes while another screen is shown doesn't count as seen.
  const line = gate();
  site.service.faults.add({ path: 'agent/chat/stream', until: line.opened });
  const answered = page.waitForResponse(/chat\/stream/);
  await ask('几点开始？');
  await go(page, 'agent');
  line.open();
  // A response is available as soon as its headers arrive. The answer is a stream, so the test
  // also waits for its end, and then for the page to deal with it, before it reloads.
  await (await answered).finished();
  await settle(page);
  await page.reload();
  await go(page, 'chat');
  await expect(page.locator('.kx-chat-user')).toHaveText(['谁来讲？', '几点开始？']);
  await answers.last().getByRole('button', { name: '重试当前问题' }).tap();
  await expect(answers.last()).toContainText('你问的是：“几点开始？”');
  expect(runs).toHaveLength(4);
});

test('two tabs share the unanswered questions of the chat: none is lost, and answered ones do not return', async ({
  page, person, site, context,
}) => {
  person.has({ title: '周一例会' });
  await person.open();
  // Pages of one context share their `localStorage`; in separate contexts the tabs wouldn't see
  // each other's questions.
  const tabs = [page, await context.newPage()] as const;
  await tabs[1].goto('/odalen/app/');
  site.service.faults.add({ path: 'agent/chat/stream', status: 502 });
  const ask = async (tab: Page, question: string) => {
    await tab.getByRole('textbox').fill(question);
    await tab.getByRole('textbox').press('Enter');
    // The question before may have ended in the same way.
    await expect(tab.locator('.kx-chat-user').last()).toHaveText(question);
    await expect(tab.locator('.kx-chat-asst').last()).toContainText('回复中断');
  };
  for (const tab of tabs) {
    await tab.waitForFunction(() => '__kxNavigateTo' in window);
    await go(tab, 'chat');
    await expect(tab.getByRole('textbox')).toBeVisible();
  }
  await ask(tabs[0], '谁负责报价？');
  await ask(tabs[1], '什么时候交？');
  await tabs[0].reload();
  const shown = tabs[0].locator('.kx-chat-user');
  await expect(shown).toHaveText(['谁负责报价？', '什么时候交？']);

  site.service.faults.clear();
  // The last button belongs to 什么时候交？, which was asked in the other tab. That tab isn't reloaded
  // and still holds the question as unanswered, so when it stores 谁来讲？ below, it must not write
  // the answered one back.
  await tabs[0].getByRole('button', { name: '重试当前问题' }).last().tap();
  await expect(tabs[0].locator('.kx-chat-asst').last()).toContainText('示例回答');
  await expect(tabs[0].locator('.kx-chat-asst').last()).toHaveAttribute('aria-busy', 'false');
  site.service.faults.add({ path: 'agent/chat/stream', status: 502 });
  await ask(tabs[1], '谁来讲？');
  await tabs[0].reload();
  await expect(shown).toHaveText(['谁负责报价？', '谁来讲？']);
});

test('hold to speak in the chat: the recognized text is put into the field and is not sent', async ({ page, person }) => {
  speech.tones = true;
  await giveVoice(page);
  await person.open();
  await go(page, 'chat');
  const field = page.getByRole('textbox');
  await field.fill('问');
  const key = page.getByRole('button', { name: '按住说话' });
  // Press and release are sent as separate events, so that the key is held while the tones are
  // played. Speaking starts only when the field shows that it listens, or the first tones could be
  // lost.
  await key.dispatchEvent('keydown', { key: ' ' });
  await expect(page.getByPlaceholder('正在聆听')).toBeVisible();
  await speak(page, [1, 2, 3]);
  await key.dispatchEvent('keyup', { key: ' ' });
  // The expected words are worked out from the same tones that were played. They follow the 问 that
  // was typed before, which must not be replaced.
  await expect(field).toHaveValue(`问${sentenceOf([1, 2, 3], 'en')}`);
  await expect(page.locator('.kx-chat-user')).toHaveCount(0);
  speech.calm();
});

test('back from a recording, a timeline of 900 recordings is at the same position', async ({ page, person }) => {
  // One recording for each day, the newest first. Their summaries repeat a sentence 0 to 8 times
  // (number 382 has it 4 times), so the rows can't be assumed to have equal heights.
  const records = Array.from({ length: 900 }, (_, index) => ({
    title: `第 ${index} 次会议`,
    created_at: new Date(Date.now() - index * 86_400_000).toISOString(),
    summary: '讨论了版本进度与发布安排。'.repeat(index % 9),
  }));
  person.has(...records);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('timeline'));
  // The timeline is drawn in blocks of days: at first, hardly any rows follow this one.
  const row = page.locator('[data-proto-state="timeline"]').getByText('第 382 次会议', { exact: true });
  await row.evaluate((found) => found.scrollIntoView());
  const topOf = async () => (await row.boundingBox())?.y;
  const top = await topOf();
  await row.tap();
  await expect(page.getByRole('heading', { name: '第 382 次会议' })).toBeVisible();
  // The row has left the document, so the position has to be restored on return and isn't simply
  // still there.
  await expect(row).not.toBeAttached();
  await page.goBack();
  // A precision of -1 accepts a difference of less than 5 pixels.
  await expect.poll(topOf).toBeCloseTo(top!, -1);
});

test('a draft can be changed in the chat, and refused; a document that is closed unsaved keeps its edited text', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会', people: ['王总'], summary: '谈了报价' });
  const account = site.service.store.account(person.phone);
  carryOut(account, { prompt: '起草邮件' });
  // A run without drafts that wait isn't listed, though its status says otherwise.
  workOf(account).runs.push({ ...workOf(account).runs[0]!, id: 'decided', pending_approvals: [] });
  // The name contains a space, which must survive being made part of a request's address when the
  // document is saved.
  workOf(account).documents.push({ path: 'drafts/报价 1.txt', kind: 'draft_email', content: '你好', mtime: Date.now() });
  await person.open();
  await go(page, 'agent');
  await page.getByText('需确认').tap();
  const draft = page.getByRole('button', { name: '发送：客户会' });
  await draft.tap();
  await expect(page.getByText('谈了报价')).toBeVisible();
  await page.getByRole('button', { name: '继续编辑' }).tap();
  await expect(page.locator('.kx-chat-user')).toHaveText('继续编辑刚才起草的「客户会」，我想调整一下内容。');
  const toDrafts = page.getByRole('button', { name: '查看待确认' });
  await expect(toDrafts).toBeVisible();
  // By its class: the draft's page, which may still be fading, has a button of the same name.
  await page.locator('.kx-navback').tap();
  // The chat has added a second draft.
  await expect(draft).toHaveCount(2);
  // A draft that loads slowly doesn't open over a sheet that was opened since.
  const line = gate();
  site.service.faults.add({ path: 'agent/runs', method: 'GET', until: line.opened });
  const late = answerTo(page, /agent\/runs/);
  await draft.first().tap();
  await page.evaluate(() => window.__kx_app._showSheet('别的', '别的'));
  line.open();
  await late;
  await settle(page);
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await page.keyboard.press('Escape');
  // The recording, which is already loaded, lists its drafts too, and drops a refused one.
  const inRecording = page.locator('[data-zdt-draftrows] li');
  await go(page, 'summary');
  // One draft was made at the start, the other by the chat. The recording was loaded before the
  // second one existed, so its list must have been brought up to date.
  await expect(inRecording).toHaveCount(2);
  await go(page, 'todohub');
  // A second tap at the same place, just after the screen has changed, would be ignored.
  await draft.first().press('Enter');
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', delayMs: 1000, times: 1 });
  await page.getByRole('button', { name: '不再需要' }).tap();
  await expect(page.getByRole('button', { name: '返回' }).last()).toBeEnabled();
  await expect(draft).toHaveCount(1);
  await go(page, 'summary');
  await expect(inRecording).toHaveCount(1);
  // Refusing a draft must not send it.
  expect(workOf(account).sent).toEqual([]);
  await go(page, 'chat');
  await expect(page.locator('.kx-chat-user')).toBeVisible();
  await expect(toDrafts).toBeHidden();

  await go(page, 'artifacts');
  const document = page.getByRole('button', { name: '报价 1.txt' });
  await document.tap();
  await page.getByRole('textbox').fill('改过');
  await page.getByRole('button', { name: '关闭' }).tap();
  await document.tap();
  await page.getByRole('button', { name: '保存' }).tap();
  // The text wasn't typed again after the document was reopened, so the 2 characters of 改过 show
  // that the unsaved edit was kept.
  await expect(page.getByText('保存成功 · 2 字符')).toBeVisible();
  expect(workOf(account).documents.at(-1)!.content).toBe('改过');
});

test('an unsaved edit is merged into a document that has been rewritten since; the user decides about conflicts', async ({
  page, person, site,
}) => {
  const { documents } = workOf(site.service.store.account(person.phone));
  documents.push({ path: 'drafts/报价.txt', kind: 'draft_email', content: '王总：报价见附件。', mtime: Date.now() });
  await person.open();
  await go(page, 'artifacts');
  const document = page.getByRole('button', { name: '报价.txt' });
  const text = page.getByRole('textbox', { name: '正文' });
  await document.tap();
  await text.fill('李总：报价见附件。');
  await page.getByRole('button', { name: '关闭' }).tap();
  // The edit changed 王总 to 李总, while the service's text gained a sentence at its end. These
  // changes don't overlap, so reopening the document shows both.
  documents[0]!.content = '王总：报价见附件。周五前有效。';
  await document.tap();
  await expect(text).toHaveValue('李总：报价见附件。周五前有效。');
  await page.getByRole('button', { name: '关闭' }).tap();
  // Both sides have changed the same word: saving asks which one to keep.
  documents[0]!.content = '陈总：报价见附件。周五前有效。';
  await document.tap();
  // Where the changes conflict, the user's own text is shown as it was typed, without the sentence
  // that the earlier merge had added.
  await expect(text).toHaveValue('李总：报价见附件。');
  const save = page.getByRole('button', { name: '保存', exact: true });
  await save.tap();
  await page.getByRole('button', { name: '继续编辑' }).tap();
  await settle(page);
  // Going back from the choice to the editor must write nothing, so the service still has the
  // other version.
  expect(documents[0]!.content).toBe('陈总：报价见附件。周五前有效。');
  await save.tap();
  await page.getByRole('radio', { name: '别处的：「陈总' }).tap();
  // The editor below the choice has a button of the same name. The last one belongs to the choice.
  await save.last().tap();
  await expect(page.getByText('保存成功')).toBeVisible();
  expect(documents[0]!.content).toBe('陈总：报价见附件。周五前有效。');
});

test('a document cannot be edited while it is being saved, also after a choice between two versions', async ({ page, person, site }) => {
  const { documents } = workOf(site.service.store.account(person.phone));
  documents.push({ path: 'drafts/报价.txt', kind: 'draft_email', content: '王总：你好', mtime: Date.now() });
  await person.open();
  await go(page, 'artifacts');
  await page.getByRole('button', { name: '报价.txt' }).tap();
  // Found by its tag, since a field inside an `inert` element may not be found by its role.
  const text = page.locator('textarea');
  await text.fill('李总：你好');
  // Changed after the document was opened, so the page can learn of the conflict only when it
  // saves.
  documents[0]!.content = '陈总：你好';
  const save = page.getByRole('button', { name: '保存', exact: true });
  await save.tap();
  await page.getByRole('radio', { name: '我的' }).tap();
  const line = gate();
  site.service.faults.add({ path: 'agent/artifacts/*', method: 'PUT', until: line.opened });
  await save.last().tap();
  await expect(page.getByRole('dialog')).toHaveCount(1);
  // The choice is closed, but the save is still held by the gate. One element around the field
  // must be both inert and marked as busy, so that nothing typed now can be lost.
  expect(await text.evaluate((field) => field.closest('[inert][aria-busy=true]') !== null)).toBe(true);
  line.open();
  await expect(page.getByText('保存成功')).toBeVisible();
  expect(documents[0]!.content).toBe('李总：你好');
});

test('a saved document stays in sight in its list, and a late save doesn\'t hold up the next visit', async ({ page, person, site }) => {
  const { documents } = workOf(site.service.store.account(person.phone));
  for (let place = 1; place <= 30; place++)
    documents.push({ path: `drafts/报价 ${place}.txt`, kind: 'draft_email', content: '你好', mtime: Date.now() });
  await person.open();
  await go(page, 'artifacts');
  const document = page.getByRole('button', { name: '报价 30.txt' });
  const save = async () => {
    await document.tap();
    await page.getByRole('textbox', { name: '正文' }).fill('王总：你好');
    await page.getByRole('button', { name: '保存', exact: true }).tap();
  };
  const list = gate();
  // The first read of the list must be over, or it would use up the fault below, which is meant
  // for the read after the save.
  await document.waitFor();
  const { hit } = site.service.faults.add({ path: 'workspace/artifacts', until: list.opened, times: 1 });
  await save();
  await hit;
  await settle(page);
  await expect(document).toBeInViewport();
  list.open();
  await settle(page);
  // Checked twice: with the old list while the new one is held, and after the new one has been
  // drawn. Number 30 is at the end of a long list, so a jump back to the top would put it out of
  // sight.
  await expect(document).toBeInViewport();

  const line = gate();
  const saving = site.service.faults.add({ path: 'agent/artifacts/*', method: 'PUT', until: line.opened });
  await save();
  await saving.hit;
  await go(page, 'agent');
  const next = gate();
  const reading = site.service.faults.add({ path: 'workspace/artifacts', until: next.opened, times: 1 });
  await go(page, 'artifacts');
  await reading.hit;
  // The save from the earlier visit ends while this visit is still waiting for its list. The list
  // must nevertheless be drawn once its own reply comes.
  line.open();
  await expect(page.getByText('保存成功').last()).toBeVisible();
  next.open();
  await expect(document).toBeVisible();
});

test('text that is added to a document while an earlier version is being saved is kept', async ({ page, person, site }) => {
  const { documents } = workOf(site.service.store.account(person.phone));
  documents.push({ path: 'drafts/报价.txt', kind: 'draft_email', content: '你好', mtime: Date.now() });
  await person.open();
  await go(page, 'artifacts');
  const document = page.getByRole('button', { name: '报价.txt' });
  const text = page.getByRole('textbox', { name: '正文' });
  const close = page.getByRole('button', { name: '关闭' });
  const line = gate();
  await page.route('**/agent/artifacts/**', async (route) => {
    // Holds the save in the browser. After the gate has opened, the awaited promise is already
    // settled, so later saves pass without delay.
    if (route.request().method() === 'PUT') await line.opened;
    await route.continue();
  });
  await document.tap();
  await text.fill('王总：你好');
  await page.getByRole('button', { name: '保存', exact: true }).tap();
  await close.tap();
  await document.tap();
  await text.fill('王总：你好。周五见');
  line.open();
  // This success is that of the earlier text. The page must not take the newer text, typed since
  // then, for saved and drop it when the document is closed.
  await expect(page.getByText('保存成功')).toBeVisible();
  await close.tap();
  await document.tap();
  await expect(text).toHaveValue('王总：你好。周五见');
});
