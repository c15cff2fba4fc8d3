/*
 * Browser tests that drive an app built from recordings through its screens for people, reports,
 * follow-ups, preferences and reflections, and compare the page with the service's stored data. A
 * test usually fills an account through `person.has`, opens the page, moves with `go`, and then
 * acts as a user would. Slow or failing replies come from faults registered with the service or
 * from page routes, and must be in place before the action that sends the request. Gates hold a
 * reply back until the test opens them, which fixes the order in which replies and user actions
 * meet. A check that something did not happen comes after a wait for the late reply, since it
 * would otherwise pass too early.
 */
import type { Page } from '@playwright/test';
import { learnedOf, lookForFollowUps, mergePeople } from '../local/service/recollection';
import type { Recording } from '../src/core/records/recording';
import { refusal } from './refusal';
import { expect, test } from './site';
import { answerTo, frames, gate, settle, watchRequests } from './timing';

/**
 * Calls the page's own navigation function inside the browser, so a test can reach a view from
 * whatever screen is showing, without depending on a visible link.
 */
const go = (page: Page, view: string) => page.evaluate((to) => window.__kxNavigateTo(to), view);

/**
 * Counts back from the moment of the call in steps of 86,400,000 ms: `daysAgo(20)` lies
 * 1,728,000,000 ms before now. Recordings therefore keep the same age whenever the tests run.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

const MEETINGS: Partial<Recording>[] = [
  {
    id: 'a', title: '路线图评审', created_at: daysAgo(20), people: ['林晓', '陈思远'], topics: ['路线图', '预算'], summary: '路线图延后一周。',
    decisions: ['延后一周'],
    todos: [{ title: '复核预算', owner: '陈思远', due: '2026-01-02' }],
    segments: [
      { speaker: '林晓', text: '路线图延后一周。', start_sec: 0, end_sec: 4 },
      { speaker: '陈思远', text: '预算我来复核。', start_sec: 4, end_sec: 9 },
    ],
  },
  {
    id: 'b', title: '客户周会', created_at: daysAgo(30), people: ['林晓', '小林'], topics: ['续约'],
    decisions: ['先发报价'],
    todos: [{ title: '发报价', owner: '小林', due: '2026-01-03' }],
  },
];

test('memory graph: opens without further requests, has large labelled nodes on a small screen, and a tap asks about a node', async ({
  page, person, site,
}) => {
  // Begins before the page is opened, so that the requests of the first load are counted among
  // those `settled` waits for.
  const settled = watchRequests(page);
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'agent');
  await expect(page.locator('#od-ag-avas')).toContainText('3 位高频联系人');
  await page.waitForLoadState('networkidle');
  await settled();
  await page.setViewportSize({ width: 320, height: 568 });
  // The length of the service's log at this point marks where the graph's own requests would
  // begin. `slice(asked)` below looks at later entries alone, so what the page loaded before
  // doesn't count.
  const asked = site.service.log.length;
  await page.getByRole('button', { name: '全部', exact: true }).tap();
  const nodes = page.getByRole('group', { name: '记忆图谱' }).getByRole('button');
  await expect(nodes).toHaveCount(5);
  await expect(nodes.nth(1)).toHaveAccessibleName('人物「林晓」最近有哪些关联记录与结论？');
  // Without this wait, a request started by opening the graph might reach the log after the
  // comparison, and the test would pass wrongly.
  await settled();
  // Paths that begin with an underscore are left out of the comparison. An array of paths is
  // compared rather than a count, so a failure names the unexpected request.
  expect(site.service.log.slice(asked).map(({ path }) => path).filter((path) => !path.startsWith('_'))).toEqual([]);

  // All boxes are measured in one call inside the page, so they belong to the same layout.
  // `toJSON` turns each rectangle into a plain object that can be passed out of the browser.
  const boxes = await nodes.evaluateAll((all) => all.map((node) => node.getBoundingClientRect().toJSON() as DOMRect));
  const middle = ({ x, y, width, height }: DOMRect) => [x + width / 2, y + height / 2] as const;
  // `slice(index + 1)` pairs each node with the later ones only, so no node is compared with
  // itself and no pair is counted twice: five nodes give 4 + 3 + 2 + 1 = 10 gaps.
  const gaps = boxes.flatMap((one, index) => boxes.slice(index + 1).map((other) => {
    const [[left, top], [right, bottom]] = [middle(one), middle(other)];
    // Treats nodes as circles as wide as their boxes: the distance between the centres less both
    // radii. Centres 60 px apart with widths of 44 and 48 leave 60 − 46 = 14 px; a negative result
    // would mean that they overlap.
    return Math.hypot(left - right, top - bottom) - (one.width + other.width) / 2;
  }));
  const smallest = Math.min(...boxes.map(({ width }) => width));
  console.log(`graph at 320 px: smallest node ${smallest} px, smallest gap ${Math.round(Math.min(...gaps))} px`);
  expect(Math.min(...gaps)).toBeGreaterThan(0);
  // On a screen 320 px wide, the limits 16 and 304 leave a margin of 16 px at both sides. A width
  // of at least 44 px keeps a node large enough for a finger.
  for (const { left, right, width } of boxes) {
    expect(left).toBeGreaterThanOrEqual(16);
    expect(right).toBeLessThanOrEqual(304);
    expect(width).toBeGreaterThanOrEqual(44);
  }
  await nodes.nth(1).tap();
  // The question that is sent lacks the word 人物, which stands only in the node's accessible name.
  await expect(page.locator('.kx-chat-user')).toHaveText('「林晓」最近有哪些关联记录与结论？');
});

test('a late reply doesn\'t replace the person or the report period that was chosen since', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  // A successful reply whose figure is null. The subtitle expected below then does without a
  // number instead of showing the null.
  site.service.faults.add({ path: 'stats', status: 200, body: '{"ok":true,"data":{"total_records":null}}' });
  await person.open();
  await go(page, 'memory');
  await expect(page.locator('[data-person="陈思远"]')).toBeVisible();
  await expect(page.locator('#od-mem-sub')).toHaveText('图谱 · 人物与关系');
  const personLine = gate();
  site.service.faults.add({ path: `aggregates/person/${encodeURIComponent('陈思远')}`, until: personLine.opened });
  // The wait is set up before the tap that sends the request. Set up later, it could miss the
  // reply and hang.
  const lateAnswer = answerTo(page, /aggregates\/person\/陈思远/);
  await page.locator('[data-person="陈思远"]').tap();
  await expect(page.getByText('聚合中…')).toBeVisible();
  await page.getByRole('button', { name: '返回' }).tap();
  await page.locator('[data-person="小林"]').tap();
  // The second person has to be fully shown before the first reply is let go; otherwise that reply
  // wouldn't be the late one.
  await expect(page.locator('#od-ps-open')).toContainText('承诺：发报价');
  personLine.open();
  await lateAnswer;
  // Gives the page time to act on the late reply. The checks that follow already hold before it
  // arrives, so without this pause they would prove nothing.
  await settle(page);
  await expect(page.locator('#od-person-root')).not.toContainText('复核预算');
  await expect(page.locator('#od-person-root h1')).toHaveText('小林');

  const reportLine = gate();
  // Holds just the first request for this path; `hit` resolves once that request has reached the
  // service. Waiting for it below makes sure that the 7-day report is on its way before the other
  // period is chosen.
  const isAsked = site.service.faults.add({ path: 'aggregates/personal-insight', until: reportLine.opened, times: 1 }).hit;
  const lateReport = answerTo(page, /personal-insight\?window_days=7/);
  await go(page, 'insight');
  await isAsked;
  await page.getByRole('button', { name: '最近 30 天' }).tap();
  await expect(page.locator('.hero h2')).toContainText('最近 30 天');
  reportLine.open();
  await lateReport;
  await settle(page);
  // The same check as before the release, repeated because only now has the 7-day reply had its
  // chance to replace the heading.
  await expect(page.locator('.hero h2')).toContainText('最近 30 天');
});

test('regenerating the report and scanning for follow-ups are requested once, and continue on other screens', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'insight');
  await expect(page.locator('.hero')).toBeVisible();
  // One function for each intercepted request. A request stays open until its function is called,
  // which then aborts it, so this array both controls when the work fails and counts how often it
  // was asked for.
  const held: (() => void)[] = [];
  for (const work of ['**/*force=1', '**/initiatives/scan'])
    await page.route(work, (route) => new Promise<void>((resolve) => held.push(() => resolve(route.abort()))));
  await page.getByRole('button', { name: '重新生成' }).tap();
  await go(page, 'initiatives');
  await expect(page.getByText('正在扫描图谱')).toBeVisible();
  await go(page, 'insight');
  await expect(page.getByText('正在重新生成图谱报告…')).toBeVisible();
  // The wait begins before the navigation that causes the read. `finished` below waits for the
  // whole body, not just the headers.
  const isReadAgain = page.waitForResponse(/initiatives\?status=pending/);
  await go(page, 'initiatives');
  await (await isReadAgain).finished();
  // The list has been read by now, but the scan is still held, so its notice must not give way to
  // the list.
  await expect(page.getByText('正在扫描图谱')).toBeVisible();
  // The user returns to the app during the scan, and the list can't be read.
  site.service.faults.add({ path: 'initiatives', status: 400 });
  const hasFailed = page.waitForResponse(/initiatives\?status=pending/);
  // The tab is never really hidden. The dispatched event alone makes the page read its list again,
  // as it does when a user returns.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await (await hasFailed).finished();
  await settle(page);
  for (const release of held) release();
  await expect(page.getByText('加载失败'), 'a failed scan is not an empty list').toBeVisible();
  await go(page, 'insight');
  await expect(page.locator('.hero')).toBeVisible();
  await settle(page);
  // One regeneration and one scan, although both screens were visited again while the work was
  // under way. A repeated request would have added a third entry.
  expect(held).toHaveLength(2);
});

test('finished follow-ups don\'t interrupt a reflection that was begun in the meantime', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'initiatives');
  const kept = page.getByRole('button', { name: /^已兑现/ });
  // Chooses the group of kept promises first, so that the last line can show that following the
  // finished drafts drops this choice.
  await kept.tap();
  await go(page, 'insight');
  const scan = gate();
  // Holds the scan so that the reflection can be opened, and its answer begun, before the drafts
  // are ready.
  site.service.faults.add({ path: 'initiatives/scan', until: scan.opened });
  await page.getByRole('button', { name: '起草跟进' }).first().tap();
  await page.getByRole('button', { name: '让我反思' }).first().tap();
  const answer = page.getByLabel('你的回答');
  await answer.fill('还在想');
  scan.open();
  // `includeHidden` is needed because the button lies behind the open reflection, where it can be
  // hidden from the accessibility tree.
  const drafts = page.getByRole('button', { name: '已生成', includeHidden: true });
  await expect(drafts).toBeVisible();
  // A disturbance that is delayed has no event to wait for, so the test allows a fixed time for it
  // before it looks at the focus.
  await page.waitForTimeout(700);
  await expect(answer).toBeFocused();
  // Closes the reflection, for the button behind it can't be tapped before.
  await page.keyboard.press('Escape');
  await drafts.tap();
  await expect(page.getByText('待跟进的事')).toBeVisible();
  await expect(kept).toHaveAttribute('aria-pressed', 'false');
});

test('returning from a recording leads back to the place in the report, also if that can\'t be read again', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  // On such a low screen the last evidence button needs scrolling. On a tall one it might be
  // visible anyway, and the last check would pass without the place having been restored.
  await page.setViewportSize({ width: 390, height: 500 });
  await person.open();
  await go(page, 'insight');
  const evidence = page.getByRole('button', { name: /段证据/ }).last();
  await evidence.tap();
  await page.getByRole('dialog').getByRole('button', { name: '客户周会' }).tap();
  await expect(page.getByRole('heading', { name: '客户周会' })).toBeVisible();
  // Added only after the report has been read once. On the way back the page therefore has nothing
  // but its earlier copy to show, and to find the place in.
  site.service.faults.add({ path: 'aggregates/personal-insight', status: 404, body: '' });
  const isRefused = answerTo(page, /personal-insight/);
  await page.goBack();
  await isRefused;
  await settle(page);
  await expect(evidence).toBeInViewport();
});

test('after a reload, going back still leads to the person who was opened', async ({ page, person }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'memory');
  await page.locator('[data-person="小林"]').tap();
  await expect(page.locator('#od-person-root h1')).toHaveText('小林');
  await go(page, 'initiatives');
  await page.reload();
  // Reads the view from the active element's data attribute. It is polled below because both the
  // reload and a step back take effect some time after they are asked for.
  const shown = () => page.evaluate(() => document.querySelector<HTMLElement>('.phone-view.active')!.dataset.protoState);
  await expect.poll(shown).toBe('initiatives');
  // The expected way back. `agent` lies between `memory` and the start view `rec`, although the
  // test went straight to `memory`: the history holds the levels above a view, too.
  for (const view of ['person', 'memory', 'agent', 'rec']) {
    await page.evaluate(() => history.back());
    await expect.poll(shown).toBe(view);
    // The name of the view alone wouldn't show that the page still knows whose page it was after
    // the reload.
    if (view === 'person') await expect(page.locator('#od-person-root h1')).toHaveText('小林');
  }
});

test('merging two names of a person changes every screen at once', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'memory');
  await page.locator('[data-person="小林"]').tap();
  // Opens a second person on top of the first, so that 小林, who is about to vanish as a separate
  // person, is among the pages visited earlier.
  await page.evaluate(() => window.__kx_app._openPersonDrill('林晓'));
  await page.getByRole('button', { name: '合并别名到「林晓」' }).tap();
  const field = page.getByLabel('要合并到「林晓」的别名');
  // Contains a full-width comma, a blank and an ordinary comma. The blank pieces between
  // separators must not count as names: the merge has to go through with 小林 alone.
  await field.fill('小林， ,');
  // `times: 1` spends the failure on the first attempt, so the second tap below reaches the
  // service. The text must survive the failure, for it is sent again without being typed anew.
  site.service.faults.add({ path: 'aggregates/merge', status: 502, body: '<h1>502</h1>', times: 1 });
  await page.getByRole('button', { name: '合并', exact: true }).tap();
  await expect(page.getByText('合并失败，请重试')).toBeVisible();
  await expect(field).toHaveValue('小林， ,');
  // The screens change before the list of people has been read again.
  const line = gate();
  site.service.faults.add({ path: 'aggregates/people', until: line.opened });
  await page.getByRole('button', { name: '合并', exact: true }).tap();
  await expect(page.locator('#od-person-root h1')).toHaveText('林晓');
  await go(page, 'memory');
  // Three people less the merged one. The list from the service is still held, so this number can
  // come only from what the page itself changed.
  await expect(page.locator('#od-mem-people [data-person]')).toHaveCount(2);
  await go(page, 'agent');
  await expect(page.locator('#od-ag-avas')).toContainText('2 位高频联系人');
  await go(page, 'initiatives');
  line.open();
  // The promise belonged to 小林. Its owner must change as well, not just the list of people.
  await expect(page.locator('#kx-cring-rows')).toContainText('林晓：发报价');
  await expect(page.locator('#kx-cring-rows')).not.toContainText('小林');
});

test('a person who was merged on another device is found under the remaining name', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'memory');
  await page.locator('[data-person="小林"]').tap();
  // Before the merge, 客户周会 is the first recording listed. 路线图评审, in which 小林 doesn't take part,
  // can appear further down only through the merge.
  await expect(page.locator('#od-ps-recs')).toHaveText(/^\s*客户周会/);
  // Changes the stored account directly. The page gets no notice of it and still holds 小林 as a
  // person of their own.
  mergePeople(site.service.store.account(person.phone), '林晓', ['小林']);
  await page.evaluate(() => window.__kx_app._openPersonDrill('小林'));
  await expect(page.getByRole('dialog')).toContainText('合并别名到「林晓」');
  await page.goBack();
  // Makes the page read again as if the connection had returned. The person's page was opened
  // under the old name and must now take its heading from the service's answer.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect(page.locator('#od-person-root h1')).toHaveText('林晓');
  await expect(page.locator('#od-ps-recs')).toContainText('路线图评审');
  await page.goBack();
  await expect(page.locator('#od-mem-people [data-person]')).toHaveCount(2);
  await go(page, 'rec');
  await page.getByRole('button', { name: '全局搜索' }).tap();
  await page.getByRole('searchbox', { name: '搜索' }).fill('小林');
  // The merged name is still searchable, but the result stands for the remaining person.
  await expect(page.locator('.kx-gsearch-item', { hasText: '别名 小林' })).toContainText('林晓');
});

test('returning to the memory after two minutes shows people who were added meanwhile', async ({ page, person }) => {
  // Started before the page opens, so that `settled` below also covers reads that began during the
  // first load.
  const settled = watchRequests(page);
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'memory');
  await expect(page.locator('#od-mem-people [data-person]')).toHaveCount(3);
  // A read that is still under way would be shared, and lacks the new person.
  await settled();
  person.has({ title: '面试', people: ['阿梅'] });
  // Moves the page's clock two minutes ahead without waiting. `later` is computed before the
  // replacement: a function that called `Date.now` itself would recurse without end. From then on
  // this clock stands still, at the later time.
  await page.evaluate(() => {
    const later = Date.now() + 120_000;
    Date.now = () => later;
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect(page.locator('#od-mem-people [data-person="阿梅"]')).toBeVisible();
});

test('a new person with a name that was merged before gets a page of their own', async ({ page, person }) => {
  person.has({ title: '周会', people: ['林晓'], summary: '好' }, { title: '评审', people: ['小林'], summary: '好' });
  await person.open();
  await go(page, 'memory');
  const heading = page.locator('#od-person-root h1');
  await page.locator('[data-person="小林"]').tap();
  await expect(heading).toHaveText('小林');
  // The app object can exist before this function has been added to it, so the test waits for the
  // function and not just for the page.
  await page.waitForFunction(() => '_promptMerge' in window.__kx_app);
  await page.evaluate(() => window.__kx_app._promptMerge('林晓'));
  await page.getByLabel('要合并到「林晓」的别名').fill('小林');
  await page.getByRole('button', { name: '合并', exact: true }).tap();
  await expect(heading).toHaveText('林晓');
  await page.goBack();
  // Confirms that the merge has taken effect before a recording brings the same name back;
  // otherwise the count of two below could be the old state.
  await expect(page.locator('[data-person]')).toHaveCount(1);
  person.has({ id: 'new', title: '面试', people: ['小林'], summary: '好' });
  // Each round forces a new read and then counts. A single read might give the number too early,
  // because `count` doesn't wait for the page to be redrawn.
  await expect.poll(async () => {
    await page.evaluate(() => window.__kx_app.loadMemory({ force: true }));
    return page.locator('[data-person]').count();
  }).toBe(2);
  await page.locator('[data-person="小林"]').tap();
  await expect(heading).toHaveText('小林');
  // The page has to begin with the new recording. 评审 was recorded before the merge and belongs to
  // 林晓 now.
  await expect(page.locator('#od-ps-recs')).toHaveText(/^\s*面试/);
});

test('three taps lead from a person in the assistant\'s tab to the sentence in a recording', async ({ page, person }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'agent');
  await page.locator('#od-ag-avas [data-person="陈思远"]').tap();
  await page.locator('#od-ps-recs [data-rec="a"]').tap();
  await page.getByRole('button', { name: '查看原文' }).first().tap();
  // Time and speaker come from the first segment of recording `a`: `start_sec` 0 is shown as
  // 00:00.
  await expect(page.locator('.z-tracecard')).toContainText('原文（00:00 · 林晓）');
  await expect(page.locator('.z-tracecard')).toContainText('「路线图延后一周。」');
});

test('an edited follow-up survives a failed copy, a refusal and a reload, and counts as sent only once it is copied', async ({
  page, person, site,
}) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'initiatives');
  // Finds a card by its text whenever it is used, not once. The same locator therefore still works
  // after the list has been redrawn or the page reloaded.
  const card = (title: string) => page.locator('.init', { hasText: title });
  const edited = card('先发报价');
  const draft = edited.getByRole('textbox');
  await edited.locator('summary').tap();
  await draft.fill('我自己的话');
  // Only the reply is lost: the service has dismissed the follow-up.
  site.service.faults.add({ path: 'initiatives/*', method: 'POST', drop: 'reply', times: 1 });
  await card('延后一周').getByRole('button', { name: '忽略' }).tap();
  // The page received no reply to its change, so it has to find out by itself that the follow-up
  // is gone. The other card, with its unsaved text, must outlast the redrawing.
  await expect(page.locator('.init')).toHaveCount(1);
  await expect(draft).toHaveValue('我自己的话');

  // Looks into the service's stored data at each call, independently of what the page shows.
  const stateOf = () => learnedOf(site.service.store.account(person.phone)).initiatives.find(({ title }) => title === '先发报价')!.status;
  // Makes both ways of copying fail. The replaced `execCommand` stores the selected text and then
  // compares it with an empty string, so a selection such as 我自己的话 is recorded and yields false,
  // which means not copied. `configurable` allows the clipboard to be replaced again below.
  await page.evaluate(() => {
    Object.defineProperty(navigator, 'clipboard', { configurable: true, value: { writeText: () => Promise.reject(new Error('no')) } });
    // The fallback copies the selected text.
    document.execCommand = () => (document.body.dataset.copied = getSelection()!.toString()) === '';
  });
  const adopt = edited.locator('[data-init-act="adopt"]');
  await adopt.tap();
  await expect(adopt).toHaveText('复制失败');
  expect(await page.evaluate(() => document.body.dataset.copied)).toContain('我自己的话');
  // Nothing reached the clipboard, so the follow-up must not be marked as sent.
  expect(stateOf()).toBe('pending');
  // From here on copying succeeds, and the next failure comes from the service instead. This
  // separates a failed copy from a refused change.
  await page.evaluate(() =>
    Object.defineProperty(navigator, 'clipboard', {
      value: { writeText: async (text: string) => void (document.body.dataset.copied = text) },
    }),
  );
  // Has no limit on its use, so it also covers repeated attempts of the page. It must be cleared
  // before the follow-up can be sent.
  site.service.faults.add({ path: 'initiatives/*', method: 'POST', status: 502, body: '<h1>502</h1>' });
  await adopt.tap();
  await expect(adopt).toHaveText('操作失败');
  site.service.faults.clear();

  await page.reload();
  await expect(draft).toHaveValue('我自己的话');
  // The reload created a new document with the browser's own clipboard, so the replacement has to
  // be installed again.
  await page.evaluate(() =>
    Object.defineProperty(navigator, 'clipboard', {
      value: { writeText: async (text: string) => void (document.body.dataset.copied = text) },
    }),
  );
  await adopt.tap();
  await expect(page.locator('.init')).toHaveCount(0);
  expect(stateOf()).toBe('sent');
  // An exact comparison: the copy is the user's text, followed by the notice about generated
  // content. The edit must not have removed the notice, nor the reload doubled it.
  expect(await page.evaluate(() => document.body.dataset.copied)).toBe('我自己的话\n\n—— 本内容由 AI 生成，仅供参考');

  // A scan without a result for the promise isn't reported as a draft.
  const promise = page.locator('.promise').first();
  await promise.tap();
  await page.getByRole('button', { name: '忽略此跟进' }).tap();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // The draft for this promise was dismissed just before, so asking for one starts a scan that
  // brings nothing new. The page must say so.
  await promise.tap();
  await page.getByRole('button', { name: '催办' }).tap();
  await expect(page.getByText('还没有新的跟进草稿')).toBeVisible();
});

test('follow-ups that were sent on another device are gone once the user returns; all else stays, also if that can\'t be read', async ({
  page, person, site,
}) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'initiatives');
  // These are the stored objects themselves, not copies: the changes made to them below are what
  // the service answers with, as if another device had made them.
  const { initiatives, promises } = learnedOf(site.service.store.account(person.phone));
  const comeBack = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  const card = (title: string) => page.locator('.init', { hasText: title });
  const draft = card('先发报价').getByRole('textbox');
  await expect(card('延后一周')).toBeVisible();
  // The answer to this action is still to come when the list already lacks its card.
  const reply = gate();
  site.service.faults.add({ path: 'initiatives/*', method: 'POST', until: reply.opened, times: 1 });
  await card('延后一周').getByRole('button', { name: '忽略' }).tap();
  initiatives.find(({ title }) => title === '延后一周')!.status = 'dismissed';
  await card('先发报价').locator('summary').tap();
  await draft.fill('我自己的话');
  // Set up before the page is told to read again, so that this very answer is waited for and not
  // an earlier one.
  const isRead = page.waitForResponse(/initiatives\?/);
  await comeBack();
  await isRead;
  await settle(page);
  // Two sources disagree here: the list no longer has the card, while the action on it is
  // unanswered. The card stays until its own reply arrives.
  await expect(card('延后一周')).toContainText('处理中…');
  reply.open();
  await expect(card('延后一周')).toHaveCount(0);
  // The other card's field was being used while the list was read and while the neighbour left.
  // Neither may replace the field, as that would lose the focus and the cursor.
  await expect(draft).toBeFocused();
  await expect(draft).toHaveValue('我自己的话');

  // A promise that is kept by now leaves the list above: taps are ignored for a moment, for they were meant for another button.
  promises['a:0'] = 'fulfilled';
  // Not awaited yet: the observer has to be in place before the page reads its list. It waits
  // until one promise is left, and looks at the style in a later task, when the code that changed
  // the list has finished. Taps are blocked for a moment only, so asking from outside the page
  // could come too late.
  const taps = page.evaluate(() => new Promise((resolve) => {
    const look = () => document.querySelectorAll('.promise').length === 1
      && setTimeout(() => resolve(getComputedStyle(document.querySelector('.init')!).pointerEvents));
    new MutationObserver(look).observe(document.querySelector('.promises')!, { childList: true, subtree: true });
  }));
  await comeBack();
  expect(await taps).toBe('none');

  for (const initiative of initiatives) initiative.status = 'sent';
  await comeBack();
  const nothingWaits = page.getByText('图谱里没有需要主动跟进的事');
  await expect(nothingWaits).toBeVisible();
  // Begins here to cover the two reads that follow, both of which are held and will be refused.
  const areAnswered = watchRequests(page);
  const answer = gate();
  for (const path of ['initiatives', 'commitments']) site.service.faults.add({ path, status: 400, until: answer.opened });
  await comeBack();
  // Neither `isVisible` nor `count` waits, unlike an `expect` on a locator. A list that is emptied
  // or replaced for a moment is therefore noticed.
  const shown = async () => [await nothingWaits.isVisible(), await page.locator('.promise').count()];
  // First check, with both reads still open: the page must not fall back to a loading state while
  // it asks again.
  expect(await shown()).toEqual([true, 1]);
  answer.open();
  await areAnswered();
  // Second check, after both were refused: what was known before stays, here an empty list of
  // follow-ups and one promise.
  expect(await shown()).toEqual([true, 1]);
});

test('reflection answers and new preferences survive failures and a reload, and are stored once', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  await person.open();
  await go(page, 'insight');
  const reflect = page.getByRole('button', { name: '让我反思' }).first();
  await reflect.tap();
  const answer = page.getByRole('textbox', { name: '你的回答' });
  // The first question is there, so the failure below concerns the answer and not the start of the
  // reflection.
  await expect(page.locator('.coach')).toHaveCount(1);
  await answer.fill('怕对方失望');
  site.service.faults.add({ path: 'reflections/*', status: 502, body: '<h1>502</h1>' });
  await page.getByRole('button', { name: '回答' }).tap();
  await expect(page.getByText('本轮回答上传失败，可继续重试')).toBeVisible();
  await expect(answer).toHaveValue('怕对方失望');
  // An answer that wasn't accepted must not be shown as given; it stays in the field alone.
  await expect(page.locator('.mine')).toHaveCount(0);
  site.service.faults.clear();
  await page.reload();
  await go(page, 'preferences');
  // Narrows the list to one kind. The end of the reflection leads back here and has to widen it
  // again, or the newly learned rule could be hidden.
  await page.getByRole('button', { name: '重点话题' }).tap();
  await go(page, 'insight');
  await reflect.tap();
  // The text was typed before the reload, so it can come only from a stored draft.
  await expect(answer).toHaveValue('怕对方失望');
  // Before the first question, there is nothing to answer.
  await expect(page.locator('.coach')).toHaveCount(1);
  for (const said of ['怕对方失望', '拖得越久越难开口', '先说最晚哪天能给']) {
    await answer.fill(said);
    // Applies to the first and the third answer; the second goes through at once. `route.fetch`
    // lets the service handle the request before `abort` takes the reply away, so the page sees a
    // failure although the answer is stored. The lost reply to the last answer also covers the
    // step in which the rule is learned.
    if (!said.startsWith('拖得')) {
      // Only the reply is lost: sent again, the answer would count for the next question, or be learned twice.
      await page.route('**/answer', (route) => route.fetch().then(() => route.abort()), { times: 1 });
      await page.getByRole('button', { name: '回答' }).tap();
      await page.getByText('本轮回答上传失败').waitFor();
    }
    await page.getByRole('button', { name: '回答' }).tap();
    await expect(page.locator('.mine').last()).toHaveText(said);
    // The next answer must not be typed while the coach's reply is still awaited.
    await expect(page.getByText('教练正在思考下一问…')).toBeHidden();
  }
  // The loop sent five requests, 2 + 1 + 2, for three answers. More than three entries would mean
  // that a repeated one was counted again.
  await expect(page.locator('.mine')).toHaveCount(3);
  // The field is disabled now: the focus moves to the result.
  await expect(page.locator('#kx-refl-drawer .end')).toBeFocused();
  await page.getByRole('button', { name: '去看看' }).tap();
  // Undoes the choice of 重点话题 made before the reflection.
  await expect(page.getByRole('button', { name: '全部' })).toHaveAttribute('aria-pressed', 'true');

  // Only the reply is lost: saving again doesn't add a second preference.
  await page.getByRole('button', { name: '+ 手动添加' }).tap();
  await page.getByLabel('偏好内容').fill('先看转化');
  // The service stores the preference and only then is the connection cut. The next attempt must
  // therefore be recognised as the same one.
  await page.route('**/preferences', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await page.getByRole('button', { name: '保存' }).tap();
  await page.getByText('保存失败：网络异常，请重试').waitFor();
  await page.getByRole('button', { name: '关闭' }).tap();
  const add = page.getByRole('button', { name: '+ 手动添加' });
  await add.tap();
  // Nothing is typed after the form is reopened: the text has to be there still, and is sent a
  // second time.
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.locator('.pref', { hasText: '先看转化' })).toHaveCount(1);
  // Neither does saving again while the first request is under way. The new one is listed, though another kind was chosen.
  await page.getByRole('button', { name: '重点话题' }).tap();
  await add.tap();
  await page.getByRole('textbox', { name: '偏好内容' }).fill('先看留存率');
  const saving = gate();
  // Holds the first save, so that the form can be closed, reopened and sent again before there is
  // any reply.
  site.service.faults.add({ path: 'preferences', method: 'POST', until: saving.opened, times: 1 });
  await page.getByRole('button', { name: '保存' }).tap();
  await page.getByRole('button', { name: '关闭' }).tap();
  await add.tap();
  // Clicks from inside the page, since a normal tap would wait for the button to become usable. If
  // the form is inert, nothing is clicked. Both are acceptable, as long as one preference results.
  await page.locator('.sheet-form .primary').last().evaluate((button: HTMLElement) => button.closest('[inert]') || button.click());
  saving.open();
  await expect(page.locator('.pref', { hasText: '先看留存率' })).toHaveCount(1);

  // Picks the rule by its note of origin, because its wording was derived from the answers.
  const rule = page.locator('.pref', { hasText: '反思对话学到' });
  await rule.getByRole('button', { name: '编辑' }).tap();
  await rule.getByRole('textbox').fill('先说最晚的日期');
  site.service.faults.add({ path: 'preferences/*', status: 502, body: '<h1>502</h1>' });
  await rule.getByRole('button', { name: '保存' }).tap();
  await expect(page.getByText('操作失败，请重试')).toBeVisible();
  site.service.faults.clear();
  await page.reload();
  // The card must come back with its editor open and the unsaved wording in it, not with the
  // stored one.
  await expect(rule.getByRole('textbox')).toHaveValue('先说最晚的日期');
  await rule.getByRole('button', { name: '保存' }).tap();
  await expect(rule.locator('.said')).toHaveText('先说最晚的日期');
});

test('after removing a preference or a follow-up, the keyboard focus moves to the next one', async ({ page, person, site }) => {
  person.has(...MEETINGS);
  const account = site.service.store.account(person.phone);
  const { preferences, initiatives } = learnedOf(account);
  // Fills the account's follow-ups before the page opens. `initiatives` was taken from the account
  // beforehand and refers to the same array, so its order can be reversed here and its entries
  // inspected later.
  lookForFollowUps(account);
  // The assistant's tab shows the first one: those about late promises are the last.
  initiatives.reverse();
  for (const id of ['一', '二', '三'])
    preferences.push({ id, kind: 'critic_rule', source: 'manual', confidence: 1, muted: false, statement: `规则${id}` });
  await person.open();
  await go(page, 'preferences');
  const rule = (statement: string) => page.locator('.pref', { hasText: statement });
  // Uses the keyboard rather than a tap, for the button that has the focus vanishes with its card.
  // Without a new target the focus would fall back to the page, and a keyboard user would have to
  // start from its top.
  await rule('规则一').getByRole('button', { name: '静音' }).press('Enter');
  await expect(rule('规则二')).toBeFocused();
  // A deleted preference disappears even if the list can't be read again.
  site.service.faults.add({ path: 'preferences', status: 502, body: '<h1>502</h1>' });
  await rule('规则二').getByRole('button', { name: '删除' }).press('Enter');
  // Deleting asks for confirmation, so the focus must find its way from the closed dialog to the
  // next rule, not back to the removed button.
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).press('Enter');
  await expect(rule('规则三')).toBeFocused();
  // The follow-ups appear without the promises if these take long.
  site.service.faults.add({ path: 'commitments', delayMs: 20_000 });
  await go(page, 'initiatives');
  // The limit of 8 seconds is well below the 20 seconds that the promises take, so this can
  // succeed only if the page doesn't wait for them.
  await expect(page.locator('.init')).toHaveCount(2, { timeout: 8000 });
  await page.locator('.init').first().getByRole('button', { name: '忽略' }).press('Enter');
  await expect(page.locator('.init')).toHaveCount(1);
  await expect(page.locator('.init')).toBeFocused();

  // A dismissed follow-up doesn't come back, even if the list can't be read again.
  site.service.faults.add({ path: 'initiatives', status: 502, body: '<h1>502</h1>' });
  // Waits for the reply to the dismissal itself. Leaving the screen earlier would test something
  // else, namely a change that is still under way.
  const isDone = page.waitForResponse('**/dismiss');
  await page.locator('.init').getByRole('button', { name: '忽略' }).press('Enter');
  await isDone;
  await go(page, 'agent');
  const followUp = page.locator('#od-ag-top [data-go=initiatives]');
  // The reminder expected in the assistant's tab is the one about a late promise, since both
  // follow-ups from decisions have been dismissed.
  const late = initiatives.find(({ kind }) => kind === 'follow_up_overdue_commitment')!;
  await expect(followUp).toContainText(late.title!);
  // Where the link leads, there are two todos and no follow-ups.
  await expect(page.locator('#od-ag-thlink')).toHaveText('待办中心 · 2');
  // The stored copy lacks it too.
  await page.reload();
  // The fault on the list is still active after the reload, so what is shown here comes from the
  // copy kept in the browser.
  await go(page, 'agent');
  await expect(followUp).toContainText(late.title!);
});

test('a text field keeps the focus when an earlier follow-up or preference is removed', async ({ page, person, site }) => {
  const { preferences } = learnedOf(site.service.store.account(person.phone));
  // Gives twelve recordings with one decision each, and twelve rules. With so many, the card
  // edited below lies well behind the one that is removed.
  for (let place = 0; place < 12; place++) {
    person.has({ id: `m${place}`, created_at: daysAgo(20 + place), decisions: [`决定 ${place}`] });
    preferences.push({ id: `p${place}`, kind: 'critic_rule', source: 'manual', confidence: 1, muted: false, statement: `规则 ${place}。` });
  }
  await person.open();
  // Runs the same steps on both lists. Each row holds the view, which is also the service's path,
  // the selector of a card, and the names of the controls that remove and edit.
  for (const [view, card, remove, edit] of [['initiatives', '.init', '忽略', '展开草稿'], ['preferences', '.pref', '静音', '编辑']] as const) {
    await go(page, view);
    const cards = page.locator(card);
    await expect(cards).toHaveCount(12);
    const reply = gate();
    // Holds the removal until the text field has the focus, so that the first card leaves while
    // the user is already in another one.
    site.service.faults.add({ path: `${view}/*`, until: reply.opened, times: 1 });
    await cards.first().getByRole('button', { name: remove }).tap();
    await cards.nth(8).getByText(edit).tap();
    await cards.nth(8).getByRole('textbox').focus();
    reply.open();
    await expect(cards).toHaveCount(11);
    // The ninth card has become the eighth, so index 8 turns into 7. Checking the focus by place
    // shows that the field moved with its card and wasn't created anew without the focus.
    await expect(cards.nth(7).getByRole('textbox')).toBeFocused();
  }
});

test('a muted preference leaves with its own reply, even if the list was read meanwhile or can\'t be read', async ({ page, person, site }) => {
  const { preferences } = learnedOf(site.service.store.account(person.phone));
  for (const id of ['一', '二', '三'])
    preferences.push({ id, kind: 'critic_rule', source: 'manual', confidence: 1, muted: false, statement: `规则${id}` });
  await person.open();
  await go(page, 'preferences');
  const rules = page.locator('.pref .said');
  const mute = (statement: string) => page.getByRole('button', { name: `静音：${statement}` }).tap();
  await expect(rules).toHaveCount(3);
  // Only later changes move something away from a finger: the first tap counts.
  expect(await page.locator('#kx-pref-list').evaluate((list) => list.style.pointerEvents)).toBe('');
  const list = gate();
  // Holds the read that follows the first change. Rule 一 must disappear without it, on the
  // strength of its own reply.
  site.service.faults.add({ path: 'preferences', until: list.opened, times: 1 });
  await mute('规则一');
  await expect(rules).toHaveText(['规则二', '规则三']);

  const reply = gate();
  const change = site.service.faults.add({ path: 'preferences/*', until: reply.opened });
  await mute('规则二');
  // Makes sure that the second change has reached the service, and is waiting there, before the
  // older read is answered.
  await change.hit;
  // The `$` limits this to the list: a change goes to a longer path that ends in the preference's
  // id.
  const isRead = answerTo(page, /preferences$/);
  list.open();
  await isRead;
  await settle(page);
  // From now on the list can't be read, so rule 二 can leave only through the reply released next.
  site.service.faults.add({ path: 'preferences', status: 502, body: '' });
  reply.open();
  await expect(rules).toHaveText(['规则三']);
});

test('a preference that was changed in another tab isn\'t set back by its open field', async ({ page, person, site, context }) => {
  const { preferences } = learnedOf(site.service.store.account(person.phone));
  preferences.push({ id: 'p', kind: 'critic_rule', source: 'manual', confidence: 1, muted: false, statement: '先看成本' });
  await person.open();
  await go(page, 'preferences');
  await page.getByRole('button', { name: '编辑' }).tap();
  const field = (tab: Page) => tab.getByLabel('偏好内容');
  await field(page).fill('先看风险');
  // A second tab of the same browser context shares the first one's local storage. That is how the
  // unsaved wording gets into its field.
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await go(other, 'preferences');
  await expect(field(other)).toHaveValue('先看风险');
  // Watches the first tab, although the save happens in the other: the change there must cause a
  // new read here.
  const isRead = answerTo(page, /preferences$/);
  await other.getByRole('button', { name: '保存' }).tap();
  await isRead;
  await settle(page);
  // The stored statement has just changed under an open editor. Its text has to stay, and saving
  // it must not bring back 先看成本.
  await expect(field(page)).toHaveValue('先看风险');
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(field(page)).toHaveCount(0);
  expect(preferences[0]!.statement).toBe('先看风险');
});

test('a change that is refused after its form was closed is reported', async ({ page, person, site }) => {
  await person.open();
  await page.waitForFunction(() => '_promptMerge' in window.__kx_app);
  // Each row holds the call that opens a form, the label of its field, its button, the path and
  // the expected message. The merge gives a general message, while the others pass on the
  // service's reason, one of them with a prefix. `void` drops what a call returns: `page.evaluate`
  // would wait for a returned promise, perhaps until the form closes.
  const forms = [
    [() => void window.__kx_app._promptMerge('林晓'), '要合并到「林晓」的别名', '合并', 'aggregates/merge', '合并失败，请重试'],
    [() => void window.__kx_app._openPreferenceAddModal(), '偏好内容', '保存', 'preferences', '保存失败：已达上限'],
    [() => window.__kxRebindPhone(), '请输入新手机号', '更换号码', 'auth/phone/rebind', '已达上限'],
  ] as const;
  for (const [open, field, button, path, reason] of forms) {
    const reply = gate();
    const { hit } = site.service.faults.add({ path, method: 'POST', ...refusal(400, 'LIMIT', '已达上限'), until: reply.opened });
    await page.evaluate(open);
    // One text serves all three forms; it has the shape of a phone number for the sake of the
    // last, which also needs a code.
    await page.getByLabel(field).fill('13911112222');
    if (path === 'auth/phone/rebind') await page.getByLabel('请输入验证码').fill('123456');
    await page.getByRole('dialog').getByRole('button', { name: button, exact: true }).tap();
    // The form may be closed only when the request has arrived. Closed earlier, it might not send
    // anything, and there would be no refusal to report.
    await hit;
    await page.keyboard.press('Escape');
    reply.open();
    await expect(page.locator('#kx-toast')).toHaveText(reason);
  }
});

test('returning from a recording leads back to the follow-up that was read last', async ({ page, person }) => {
  // Each recording is a day older than the one before and has one decision, so the cards come in a
  // known order and number 40 lies far down.
  const meeting = (place: number) => ({ id: `m${place}`, created_at: daysAgo(20 + place), people: ['林晓'], decisions: [`决定 ${place}`] });
  person.has(...Array.from({ length: 60 }, (_, place) => meeting(place)));
  await person.open();
  await go(page, 'initiatives');
  const card = page.locator('.init').filter({ has: page.getByRole('heading', { name: '决定 40 ' }) });
  // Visits every second card from 0 to 38, so that the browser really lays out those above the
  // target. Without this their heights would be estimates, and the two scroll positions couldn't
  // be compared.
  for (let place = 0; place < 40; place += 2) await page.locator('.init').nth(place).scrollIntoViewIfNeeded();
  await card.scrollIntoViewIfNeeded();
  // The browser lays out the rows there in the next frame. Before that, the page can't tell which is at the top.
  await frames(page, 2);
  const scrolled = () => page.locator('.phone-screen-content').evaluate((scroller) => scroller.scrollTop);
  // Compared again at the end with a precision of −1, which allows a difference of less than 5 px.
  const before = await scrolled();
  await page.evaluate(() => window.__kxNavigateTo('summary'));
  // Proves that the list was left. If the card had stayed in the document, its place would be kept
  // without being restored.
  await expect(card).toHaveCount(0);
  await page.goBack();
  await expect(card).toBeInViewport();
  // The cards above have kept their heights: estimated ones would move the rows on iPhones when the user scrolls up.
  expect(await scrolled()).toBeCloseTo(before, -1);
});

test('returning from the evidence for a promise leads back to it; another group begins at its top', async ({ page, person, site }) => {
  // Ids of recordings may be numbers: each is listed once as evidence.
  person.has(...Array.from({ length: 40 }, (_, place) => ({
    id: String(place + 1),
    title: `例会 ${place}`,
    todos: [{ title: `第${place}件`, owner: '林晓', due: '2026-01-02' }, { title: `以后第${place}件`, owner: '林晓' }],
  })));
  await person.open();
  await go(page, 'initiatives');
  // Far enough down that it is visible on return only if the place was restored. Ids begin at 1
  // and titles at 0, so 例会 30 is the recording with id 31.
  const promise = page.getByRole('button', { name: '林晓：第30件' });
  await promise.tap();
  await page.getByRole('button', { name: '查看证据 · 1 段录音' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '例会 30' }).tap();
  await expect(page.getByRole('heading', { name: '例会 30' })).toBeVisible();
  // The known promises don't wait for the service.
  const answer = gate();
  site.service.faults.add({ path: 'commitments', until: answer.opened });
  await page.goBack();
  // The promises are still held at the service, so the place is found again with those already
  // known.
  await expect(promise).toBeInViewport();
  answer.open();
  await page.getByRole('button', { name: '进行中 40' }).tap();
  // The list was scrolled far down for the other group. That position must not carry over, or this
  // first entry would be out of sight.
  await expect(page.getByRole('button', { name: '林晓：以后第0件' })).toBeInViewport();
});

test('a topic leads to its recordings; failed reads of people and topics can be repeated', async ({ page, person, site }) => {
  // Adds a second recording on 路线图, which explains the figures below: two meetings, 林晓 and 陈思远 as
  // participants, and the decisions 延后一周 and 恢复原计划.
  person.has(...MEETINGS, { id: 'c', title: '复盘', created_at: daysAgo(2), people: ['林晓'], topics: ['路线图'], decisions: ['恢复原计划'] });
  site.service.faults.add({ path: 'aggregates/people', status: 502, body: '<h1>502</h1>' });
  await person.open();
  await go(page, 'memory');
  const nobody = page.getByRole('button', { name: '人物没有加载出来' });
  await expect(nobody).toBeVisible();
  site.service.faults.clear();
  site.service.faults.add({ path: 'aggregates/topic/*', status: 502, body: '<h1>502</h1>' });
  await nobody.press('Enter');
  await expect(page.locator('#od-mem-people [data-person]')).toHaveCount(3);
  // The button that was pressed is gone after a successful read, so the focus moves to the heading
  // instead of being lost.
  await expect(page.getByRole('heading', { name: '记忆' })).toBeFocused();
  await page.evaluate(() => window.__kx_app._openTopicDrill('路线图'));
  const again = page.getByRole('button', { name: '重试' });
  await expect(again).toBeVisible();
  site.service.faults.clear();
  await again.tap();
  const sheet = page.getByRole('dialog', { name: '◆ 路线图' });
  await expect(sheet).toContainText('2 次会议涉及 · 2 人参与 · 2 个决策');
  // Oldest first: the recording of 20 days ago is number 1, that of 2 days ago number 2. The `s`
  // flag lets the dot match line breaks between the parts of a row.
  await expect(sheet.locator('.kx-row-link')).toHaveText([/^\s*1路线图评审.*延后一周/s, /^\s*2复盘.*恢复原计划/s]);
  await sheet.locator('.kx-row-link').last().tap();
  await expect(sheet).toBeHidden();
  await expect.poll(() => page.evaluate(() => window.__kx_app.activeId)).toBe('c');
});

test('a changed preference, follow-up or reflection whose reply comes after leaving its screen doesn\'t disturb the next visit', async ({
  page, person, site,
}) => {
  learnedOf(site.service.store.account(person.phone)).preferences.push({
    id: 'p',
    kind: 'critic_rule',
    source: 'manual',
    confidence: 1,
    muted: false,
    statement: '先看转化',
  });
  await person.open();
  await go(page, 'preferences');
  // Two gates, because the order matters: the refusal has to arrive during the second visit,
  // before that visit has its list.
  const [change, list] = [gate(), gate()];
  site.service.faults.add({ path: 'preferences/p', method: 'PATCH', status: 502, body: '', until: change.opened });
  await page.getByRole('button', { name: /^静音/ }).tap();
  site.service.faults.add({ path: 'preferences', until: list.opened });
  // Both moves happen in one call, so no reply can come in between. The page leaves and re-enters
  // the view while the change is under way.
  await page.evaluate(() => (window.__kxNavigateTo('agent'), window.__kxNavigateTo('preferences')));
  await expect(page.locator('#kx-pref-list')).toHaveText('加载中…');
  change.open();
  // Lets the refusal of the earlier visit take effect while the list is still loading. It must
  // neither end the loading state nor draw the old list.
  await settle(page);
  list.open();
  await expect(page.locator('.pref')).toContainText('先看转化');
  site.service.faults.clear();

  const field = page.locator('.pref').getByRole('textbox');
  await page.getByRole('button', { name: '编辑' }).tap();
  await field.fill('先看留存');
  const isSaved = page.waitForResponse('**/preferences/p');
  const saving = gate();
  site.service.faults.add({ path: 'preferences/p', method: 'PATCH', until: saving.opened, times: 1 });
  await page.getByRole('button', { name: '保存' }).tap();
  await page.evaluate(() => (window.__kxNavigateTo('agent'), window.__kxNavigateTo('preferences')));
  // The field is open again with the kept draft. The longer text is typed before the first save is
  // answered, and that reply knows only 先看留存.
  await field.fill('先看留存，再看成本');
  saving.open();
  await isSaved;
  await page.getByRole('button', { name: '保存' }).tap();
  // Had the earlier reply closed the editor or cleared the draft, the longer wording couldn't have
  // been saved.
  await expect(page.locator('.pref .said')).toHaveText('先看留存，再看成本');

  person.has(...MEETINGS);
  await go(page, 'initiatives');
  await expect(page.locator('.init')).toHaveCount(2);
  site.service.faults.add({ path: 'initiatives/*', method: 'POST', delayMs: 1500, times: 1 });
  await page.locator('.init').first().getByRole('button', { name: '忽略' }).tap();
  await page.evaluate(() => (window.__kxNavigateTo('agent'), window.__kxNavigateTo('initiatives')));
  // The dismissal is answered after 1.5 seconds, during the second visit. The card must then
  // disappear from the new list, too.
  await expect(page.locator('.init')).toHaveCount(1);

  // The reply to a closed reflection doesn't clear the text in the next one.
  await go(page, 'insight');
  const reflect = page.getByRole('button', { name: '让我反思' }).first();
  const answer = page.getByRole('button', { name: '回答', exact: true });
  await reflect.tap();
  await expect(page.locator('.coach')).toHaveCount(1);
  await page.getByRole('textbox', { name: '你的回答' }).fill('怕对方失望');
  const answering = gate();
  const isSent = site.service.faults.add({ path: 'reflections/*', method: 'POST', until: answering.opened, times: 1 }).hit;
  const isAnswered = page.waitForResponse('**/answer');
  await answer.tap();
  await isSent;
  await page.getByRole('button', { name: '关闭' }).tap();
  await reflect.tap();
  await expect(page.locator('.coach')).toHaveCount(1);
  answering.open();
  await isAnswered;
  await settle(page);
  // Nothing is typed in the second reflection: its field holds the kept draft. An empty field
  // would show that the reply to the closed one had cleared it.
  await answer.tap();
  await expect(page.locator('.mine')).toHaveText('怕对方失望');
});

test('the assistant tab leads to a message about a promise that isn\'t listed; no other promise shows it', async ({ page, person }) => {
  const reply = (data: object) => ({ json: { ok: true, data } });
  // One promise has no id and the other was given up. Neither may be matched with a message by
  // accident.
  const promises = [{ person_name: '王总', content: '发报价', status: 'overdue' }, { id: 'given-up', status: 'abandoned' }];
  await page.route('**/commitments**', (route) => route.fulfill(reply({ commitments: promises })));
  // The first message names no promise, the second one that isn't in the list, and the third one
  // that was given up. The last two have no row to appear in and are listed on their own.
  await page.route('**/initiatives?**', (route) => route.fulfill(reply({ initiatives: [
    { id: 'i', kind: 'follow_up_overdue_commitment', target: { person_name: '小林' }, draft_body: '小林你好' },
    { id: 'j', kind: 'follow_up_overdue_commitment', title: '寄合同', target: { person_name: '小李', commitment_id: 'old' }, draft_body: '小李你好' },
    { id: 'k', kind: 'follow_up_overdue_commitment', title: '订会议室', target: { commitment_id: 'given-up' } },
  ] })));
  await person.open();
  await go(page, 'agent');
  await page.getByRole('button', { name: '承诺：寄合同' }).tap();
  await expect(page.locator('.init h3')).toHaveText(['寄合同 → 小李', '订会议室']);
  await page.getByRole('button', { name: '王总：发报价' }).tap();
  const sheet = page.getByRole('dialog', { name: '承诺跟进' });
  await expect(sheet).toContainText('发报价');
  // This promise has no id, and neither does the target of the message for 小林. Two absent ids are
  // no match, so 王总 must not be offered that text.
  await expect(sheet.getByRole('textbox')).toHaveCount(0);
});

test('a reminder leaves the assistant\'s tab once its promise is kept, and comes back when that is taken up again', async ({
  page, person, site,
}) => {
  const todos = ['发报价', '寄合同'].map((title) => ({ title, owner: '小林', due: '2026-01-03' }));
  person.has({ people: ['小林'], todos });
  lookForFollowUps(site.service.store.account(person.phone));
  await person.open();
  await go(page, 'agent');
  const reminder = page.locator('#od-ag-top [data-go=initiatives]');
  // Two rounds on the same promise: marked as done, it yields its place to 寄合同; postponed, it
  // returns to it.
  for (const [action, next] of [['标记完成', '承诺：寄合同'], ['顺延', '承诺：发报价']] as const) {
    await go(page, 'initiatives');
    // A kept promise has left the group shown at first and can be opened only from the group of
    // kept ones.
    if (action === '顺延') await page.getByRole('button', { name: '已兑现 1' }).press('Enter');
    await page.getByRole('button', { name: '小林：发报价' }).press('Enter');
    await page.getByRole('button', { name: action }).press('Enter');
    await expect(page.getByRole('dialog')).toHaveCount(0);
    await go(page, 'agent');
    await expect(reminder).toContainText(next);
  }
  // Kept on another device, it is shown among the kept ones.
  learnedOf(site.service.store.account(person.phone)).promises['r1:0'] = 'fulfilled';
  await reminder.press('Enter');
  // The reminder was drawn before the promise was kept elsewhere. Its link must follow the promise
  // to its new group instead of ending at a list without it.
  await expect(page.getByRole('button', { name: '已兑现 1', pressed: true })).toBeVisible();
  await page.goBack();
  await expect(reminder).toContainText('寄合同');
});

test('the page points to drafts among the late promises only as long as there are any', async ({ page, person, site }) => {
  site.service.faults.add({ path: 'aggregates/decision-portrait', status: 400 });
  const todos = ['发报价', '寄合同'].map((title) => ({ title, owner: '小林', due: '2026-01-03' }));
  person.has({ people: ['小林'], todos });
  await person.open();
  await go(page, 'initiatives');
  // Waits for the dialog to close, since the next promise can't be tapped while it is open and the
  // checks after a call look at the page below.
  const act = async (promise: string, action: string) => {
    await page.getByRole('button', { name: `小林：${promise}` }).tap();
    await page.getByRole('button', { name: action }).tap();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  };
  // Leaves one late promise with a draft and one without, so the hint must still be there.
  await act('发报价', '忽略此跟进');
  await expect(page.getByText('跟进草稿已并入上方「逾期」列表')).toBeVisible();
  // The other promise is still late, but has no draft any more.
  await act('寄合同', '标记完成');
  await expect(page.getByText('图谱里没有需要主动跟进的事')).toBeVisible();
  // 发报价 is still late, only without a draft. No draft to point to isn't the same as no promise to
  // keep.
  await expect(page.getByText('干得漂亮')).toBeHidden();
  await act('发报价', '标记完成');
  await expect(page.getByText('干得漂亮')).toBeVisible();
  // The service's figure can't be read.
  await expect(page.getByRole('img', { name: '承诺兑现率 100%' })).toBeVisible();
  // Kept, they aren't late any more.
  await page.getByRole('button', { name: '已兑现 2' }).tap();
  // The patterns cover the whole text of a row, so a leftover label for lateness would fail them,
  // although the due dates have passed.
  await expect(page.locator('.promise')).toHaveText([/^\s*小林：发报价\s*已兑现\s*$/, /^\s*小林：寄合同\s*已兑现\s*$/]);
  await page.locator('.promise').first().tap();
  await expect(page.getByRole('dialog')).toContainText('顺延');
  await expect(page.getByRole('dialog')).not.toContainText('逾期');
});

test('a promise that is opened before its draft has been read gets it, and a tap meant for 催办 doesn’t dismiss it', async ({ page, person, site }) => {
  person.has({ people: ['小林'], todos: [{ title: '发报价', owner: '小林', due: '2026-01-03' }] });
  await person.open();
  const line = gate();
  // Limited to GET, the method that reads the list, so that dismissing the draft at the end isn't
  // affected.
  site.service.faults.add({ path: 'initiatives', method: 'GET', until: line.opened });
  await go(page, 'initiatives');
  await page.getByRole('button', { name: '小林：发报价' }).tap();
  // Remembers where 催办 was before the draft arrives and changes the buttons. The finger is thought
  // to be on its way to that place already.
  const { x, y } = (await page.getByRole('button', { name: '催办' }).boundingBox())!;
  line.open();
  const dismiss = page.getByRole('button', { name: '忽略此跟进' });
  await dismiss.waitFor();
  // Taps at fixed coordinates, whatever is there by now. A locator's tap would look for its own
  // button and miss the point of the test.
  await page.touchscreen.tap(x + 20, y + 20);
  await settle(page);
  await expect(dismiss).toHaveText(/忽略此跟进/);
  // A tap meant for this button does work, so the page ignores taps only for a while.
  await dismiss.tap();
  await expect(page.getByText('已忽略该跟进')).toBeVisible();
});

test('an action that is ticked in one report isn\'t ticked in the other', async ({ page, person }) => {
  // Both reports carry an action at the same position, with titles that differ by period. A tick
  // remembered by position alone would show up in both.
  await page.route(/aggregates\/(personal-insight|monthly-report)/, (route) => {
    const label = route.request().url().includes('monthly') ? '最近 30 天' : '最近 7 天';
    return route.fulfill({ json: { ok: true, data: { period: { label }, next_actions: [{ title: `回看${label}` }] } } });
  });
  await person.open();
  await go(page, 'insight');
  // Waits for the title of the period, so that the checkbox looked at afterwards belongs to the
  // report just chosen.
  const show = async (label: string) => {
    await page.getByRole('button', { name: label }).tap();
    await expect(page.getByRole('heading', { name: `回看${label}` })).toBeVisible();
  };
  await show('最近 30 天');
  // For a user who returns, the known reports replace each other at once.
  await go(page, 'rec');
  await page.goBack();
  await show('最近 7 天');
  const mark = page.getByRole('checkbox', { name: '标记已反思' });
  await mark.tap();
  await show('最近 30 天');
  await expect(mark).not.toBeChecked();
  await show('最近 7 天');
  await expect(mark).toBeChecked();
});

test('a newcomer\'s memory is empty, not failed, if only something else can\'t be read', async ({ page, person, site }) => {
  // Who records only themselves has topics, but no people.
  site.service.faults.add({ path: 'aggregates/topics', status: 502, body: '' });
  await person.open();
  await go(page, 'memory');
  await expect(page.getByText('加载失败')).toBeVisible();
  site.service.faults.clear();
  // Replaces the fault with one that doesn't concern people or topics. The empty memory must then
  // be described as empty.
  site.service.faults.add({ path: 'workspace/runs', status: 502, body: '' });
  await go(page, 'agent');
  await go(page, 'memory');
  await expect(page.locator('#od-mem-people')).toHaveText('录音中出现的人物会自动归档到这里');
  site.service.faults.add({ path: 'aggregates/people', status: 502, body: '' });
  // Leaving and coming back makes the view read again, this time with the people refused. That is
  // the case which does count as failed, although the person has none.
  await go(page, 'agent');
  await go(page, 'memory');
  await expect(page.getByText('加载失败')).toBeVisible();
});

test('promises that can\'t be read aren\'t praised as kept, and can be read again', async ({ page, person, site }) => {
  await person.open();
  site.service.faults.add({ path: 'commitments', status: 502, body: '<h1>502</h1>' });
  site.service.faults.add({ path: 'aggregates/decision-portrait', status: 502, body: '<h1>502</h1>' });
  await go(page, 'initiatives');
  await expect(page.getByText('图谱里没有需要主动跟进的事')).toBeVisible();
  await expect(page.getByText('干得漂亮')).toBeHidden();
  person.has({
    ...MEETINGS[0],
    decisions: [],
    todos: Array.from({ length: 40 }, (_, place) => ({ title: `第${place}件`, owner: '陈思远', due: '2026-01-02' })),
  });
  await page.getByRole('button', { name: '手动扫一次' }).tap();
  const again = page.getByRole('button', { name: '承诺没有加载出来' });
  await expect(again).toBeVisible();
  site.service.faults.clear();
  // The read after the scan repeats failed requests: it may succeed and remove the button before the tap.
  await again.tap({ timeout: 3000 }).catch(() => undefined);
  await expect(page.locator('.promise')).toHaveCount(40);
  // However many promises there are, the follow-ups below stay visible.
  await expect(page.getByRole('button', { name: '手动扫一次' })).toBeInViewport();
  await page.locator('.promise').last().press('Enter');
  await expect(page.getByText('AI 已起草跟进')).toBeVisible();
  // Added while the promise is open, so that the list can't be read after the change. The page has
  // to take the kept promise out by itself.
  site.service.faults.add({ path: 'commitments', status: 502, body: '<h1>502</h1>' });
  await page.getByRole('button', { name: '标记完成' }).press('Enter');
  await expect(page.locator('.promise')).toHaveCount(39);
  // The removed promise was the last, so there is no next one and the focus goes to the one before
  // it.
  await expect(page.locator('.promises li').last()).toBeFocused();
});

test('signing out removes typed text and cached people, even of screens that weren\'t opened', async ({ page, person, site }) => {
  await person.open();
  await go(page, 'preferences');
  await page.getByRole('button', { name: '+ 手动添加' }).tap();
  // Typed but not saved: the text exists nowhere except as a draft in the browser.
  await page.getByLabel('偏好内容').fill('不给别人看');
  await go(page, 'rec');
  await page.reload();
  // After the reload the preferences view isn't opened again, so its draft has to be removed
  // without the help of that screen.
  await page.waitForFunction(() => '_openPersonDrill' in window.__kx_app);
  const { id } = site.service.store.account(person.phone).user;
  // Entries under the user's id stay until the next sign-in.
  const stored = () =>
    page.evaluate((user) => JSON.stringify(Object.entries(localStorage).filter(([key]) => !key.startsWith(`of ${user}`))), id);
  // The cache of an earlier version of the page is removed too.
  await page.evaluate(() => localStorage.setItem('kx_mem_cache_v1', '{"people":{"people":[{"name":"不给别人看"}]}}'));
  // Shows that there is something to remove. Without this the final check would also pass if
  // nothing had been stored.
  expect(await stored()).toContain('不给别人看');
  // `void` keeps the test from waiting for the sign-out to finish, so the texts must be removed at
  // once and not only after a reply from the service.
  await page.evaluate(() => void window.KestroAuth.logout());
  expect(await stored()).not.toContain('不给别人看');
});
