/*
 * Checks that the app stays fast with years of data: screens change, sheets open and transcripts
 * close without leaving a lasting cost. The first two tests add up processor time from browser
 * traces through `tasksFor` and compare it with a baseline taken earlier on the same page, so the
 * order of the steps matters. The third counts DOM nodes instead. `show` moves between screens and
 * returns only after a frame, so that its drawing falls inside the trace.
 */
import type { Browser, Page } from '@playwright/test';
import { meeting } from '../e2e/meeting';
import { expect, test } from '../e2e/site';
import { report } from './report';

const TEXT = '讨论了版本进度与发布安排，并确认了下一步。';
const many = <Entry>(count: number, entry: (index: number) => Entry) => Array.from({ length: count }, (_, index) => entry(index));
/**
 * Entries lie eight hours apart, three a day: index 3 is exactly one day old.
 */
const ago = (index: number) => Date.now() - index * 8 * 3_600_000;

/**
 * The remainders spread the names: each of the 200 colleagues is in ten recordings, each of the
 * 100 topics in twenty.
 */
const RECORDINGS = many(2000, (index) => ({
  title: `第 ${index} 次会议`,
  created_at: new Date(ago(index)).toISOString(),
  summary: TEXT,
  people: ['甲', `同事${index % 200}`],
  topics: [`话题${index % 100}`],
  todos: [{ title: TEXT }],
}));
/** The service's other data after five years. */
const YEARS = {
  'workspace/runs': {
    runs: many(2000, (index) => ({ record_title: TEXT, role: 'pm', status: 'done', created_at: ago(index), final_message: TEXT })),
  },
  'workspace/calendar': { events: many(1000, () => ({ title: TEXT, when: '周四下午 3:30', with_who: ['甲'], note: TEXT })) },
  'workspace/artifacts': { artifacts: many(1000, (index) => ({ path: `notes/${index}.md`, kind: 'notes', size: 900, mtime: ago(index) })) },
  preferences: { preferences: many(3000, (id) => ({ id, kind: 'critic_rule', source: 'manual', statement: TEXT })) },
  commitments: {
    commitments: many(200, (id) => ({ id: `${id}`, person_name: '甲', content: TEXT, due: '2024-03-01', status: 'overdue' })),
  },
};
const SCREENS = [
  'talk', 'talk-text', 'talk-records', 'agent', 'chat', 'todohub', 'projects', 'calendar', 'artifacts', 'runs', 'timeline', 'health',
  'memory', 'insight', 'initiatives', 'pendev', 'me', 'vocab', 'preferences', 'rec',
];

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  args: { name?: string; src_file?: string };
  /** Processor time in microseconds, which doesn't include other programs. */
  tdur?: number;
}

/** Where the browser's tasks that clean its memory come from. They run when they like, often long after what was measured. */
const CLEANING = 'v8/src/heap/';

/** Processor time of each task on the page's main thread, in ms. */
async function tasksFor(browser: Browser, page: Page, something: () => Promise<unknown>): Promise<number[]> {
  // Tracing covers only `something`. A browser records one trace at a time, so calls must not
  // overlap.
  await browser.startTracing(page, { categories: ['toplevel'] });
  await something();
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  // These are the metadata events that name threads. There can be several, one for each renderer
  // process.
  const threads = traceEvents.filter(({ args }) => args.name === 'CrRendererMain');
  // Both numbers are compared, because a thread is identified here together with its process.
  const isMain = ({ pid, tid }: TraceEvent) => threads.some((thread) => thread.pid === pid && thread.tid === tid);
  // Keeps whole tasks only, since the events nested in them would count the same time twice. A
  // task without `tdur` counts as 0; 1,500 µs become 1.5 ms.
  return traceEvents
    .filter((event) => isMain(event) && event.name.endsWith('RunTask') && !event.args.src_file?.startsWith(CLEANING))
    .map(({ tdur = 0 }) => tdur / 1000);
}

const sum = (all: number[]) => all.reduce((whole, part) => whole + part, 0);

/** Shows a screen, and waits until it has been painted. */
const show = (page: Page, view: string) => page.evaluate((name) => {
  window.__kxNavigateTo(name);
  return new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}, view);

test('after all long lists, screens change as on a fresh page', async ({ browser, page, person, site }) => {
  person.has(...RECORDINGS);
  // Registered before the page opens, so that its first requests already meet the long lists.
  for (const [path, data] of Object.entries(YEARS))
    site.service.faults.add({ path, status: 200, body: JSON.stringify({ ok: true, data }) });
  await person.open();
  // Prefetching isn't measured.
  await page.waitForLoadState('networkidle');
  // Twenty changes between two screens, added up. The same sequence runs before and after the long
  // lists, which makes the two sums comparable.
  const changes = async () => sum(await tasksFor(browser, page, async () => {
    for (let run = 0; run < 10; run++) for (const view of ['vocab', 'me']) await show(page, view);
  }));
  // The result is dropped: the first round includes work that is done only once, such as compiling
  // code.
  await changes();
  const fresh = await changes();
  const longest: { view: string; task: number }[] = [];
  for (const view of SCREENS) {
    const tasks = await tasksFor(browser, page, async () => {
      await show(page, view);
      // Time for some thousand rows.
      await page.waitForTimeout(2000);
    });
    // The processor isn't throttled here; the factor stands for the slower phone. A task of 30 ms
    // counts as 120 ms, and the limit of 200 ms allows 50 ms on this machine.
    longest.push({ view, task: 4 * Math.max(...tasks) });
  }
  longest.sort((one, other) => other.task - one.task);
  console.log(`\n${longest.slice(0, 4).map(({ view, task }) => `${view} ${task.toFixed(0)} ms`).join(', ')}`);
  report('longest task on the way through all screens, on a phone four times slower', longest[0]!.task, 200, ' ms');
  // `changes` runs again only now, after every screen in `SCREENS` has been shown. With 100 ms on
  // the fresh page, up to 150 ms pass.
  report('a change of screen after all long lists, against a fresh page', (await changes()) / fresh, 1.5);
});

test('a sheet opens over thousands of rows as over none', async ({ browser, page, person, site }) => {
  await person.open();
  await page.waitForLoadState('networkidle');
  // Searching leaves a caret behind, which has slowed sheets down.
  await page.getByRole('button', { name: '全局搜索' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).tap();
  const sheets = async () => {
    const tasks: number[] = [];
    for (let run = 0; run < 5; run++) {
      // Only the opening is traced. The sheet is closed outside `tasksFor`, so that each of the
      // five runs starts without one.
      tasks.push(...(await tasksFor(browser, page, () => page.evaluate(() => {
        window.__kx_app._showSheet('', '一张');
        return new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      }))));
      await page.getByRole('button', { name: '关闭', exact: true }).tap();
    }
    return sum(tasks);
  };
  await show(page, 'runs');
  await sheets();
  // The baseline has to be taken before the 2,000 runs are added below.
  const none = await sheets();
  site.service.faults.add({ path: 'workspace/runs', status: 200, body: JSON.stringify({ ok: true, data: YEARS['workspace/runs'] }) });
  // Leaves the screen and returns, so that it is shown anew with the longer list.
  await show(page, 'me');
  await show(page, 'runs');
  // All rows must stand before measuring, or the sheets would be timed over a partly filled list.
  await expect(page.locator('#kx-runs-list .desk-row')).toHaveCount(2000);
  // As above, the first sheets aren't measured: they include work that the list has left.
  await sheets();
  report('a sheet over 2,000 rows, against one over an empty list', (await sheets()) / none, 2);
});

test('transcripts that were read are not kept on the page', async ({ page, person }) => {
  const ids = many(24, (index) => `r${index}`);
  person.has(...ids.map((id) => meeting(1500, { id, title: id })));
  await person.open();
  const phone = await page.context().newCDPSession(page);
  await phone.send('Performance.enable');
  const nodes: number[] = [];
  for (const id of ids) {
    await page.locator('.phone-rec-list').getByText(id, { exact: true }).tap();
    await page.getByRole('tab', { name: '转写' }).tap();
    // Index 1499 is the last of 1,500 sentences: the transcript was there in full before it is
    // left again.
    await expect(page.locator('[data-i="1499"]')).toBeAttached();
    await page.locator('.kx-zdt-dh .bk').tap();
    // Detached nodes count until they are collected. Without this, the figure would depend on when
    // the browser last cleaned up.
    await phone.send('HeapProfiler.collectGarbage');
    const { metrics } = await phone.send('Performance.getMetrics');
    nodes.push(metrics.find(({ name }) => name === 'Nodes')!.value);
  }
  // Four transcripts serve as the baseline, so that what is built once doesn't count. From 10,000
  // nodes, growth to 12,000 is allowed over the next twenty.
  report('nodes after 24 long transcripts, against 4', nodes[23]! / nodes[3]!, 1.2);
});
