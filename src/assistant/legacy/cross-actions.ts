import { html, nothing } from 'lit-html';
import { App, icon, timeOf, toast, type IconName, type Recording } from '../../core';
import { riskOf } from '../../core/legacy/risk';
import { todos, type Todo } from '../../core/todos';
import { API } from '../../net';
import { toApproval } from '../chat/bubbles';
import { awaitsApproval, conclude, fold, nothingYet, statusOf } from '../../core/answers/progress';
import { timeline } from './timeline';
import { workInSheet } from './work-sheet';

// Runs of the assistant on many recordings at once.

const WEEK_MS = 7 * 86_400_000;

/** The recordings of the last seven days; with fewer than three, the latest ten. */
export function ofThisWeek(records: Recording[], now = Date.now()): Recording[] {
  const recent = records.filter((record) => timeOf(record) >= now - WEEK_MS);
  // Three recent recordings are enough for a report; two bring in older ones, up to ten in total.
  return recent.length < 3 ? records.slice(0, 10) : recent.slice(0, 20);
}

/** The recordings with todos of risk L0, which need no approval; without any, all. */
export function withSimpleTodos(records: Recording[], all: Todo[]): { records: Recording[]; count: number } {
  const known = new Set(records.map(({ id }) => id));
  const simple = all.filter((todo) => riskOf(todo) === 'L0' && known.has(todo.record_id ?? ''));
  const holding = new Set(simple.map(({ record_id }) => record_id));
  return { records: (holding.size ? records.filter(({ id }) => holding.has(id)) : records).slice(0, 15), count: simple.length };
}

async function loaded(): Promise<Recording[]> {
  // A failed load ends in the same message as an empty list. Callers get an empty array then and
  // must stop without a message of their own.
  if (App.records.length === 0) await App.loadList().catch(() => undefined);
  if (App.records.length === 0) toast('还没有录音，无法跨录音处理');
  return App.records;
}

interface CrossAction {
  title: string;
  icon?: IconName;
  endpoint: string;
  body: object;
  /** Runs after the end of the stream, also of a failed run; not when the connection broke off. */
  onDone?(report: { runStatus: string; toolN: number; artiN: number; closedTodoIds: string[] | null }): void;
}

/** Starts a run on many recordings, and follows it in a sheet. */
export async function streamCrossAction({ title, icon: sign = 'spark', endpoint, body, onDone }: CrossAction): Promise<void> {
  if ((await loaded()).length === 0) return;
  // Stays null unless the final event brings a list, so `onDone` can tell "not reported" from an
  // empty list, "none closed".
  let closedTodoIds: string[] | null = null;
  const ended = await workInSheet({
    title,
    icon: sign,
    address: endpoint,
    request: body,
    begin: nothingYet,
    fold: (run, event) => {
      // The ids are picked up in passing, since they are kept outside the run's progress.
      if (event.name === 'done' && Array.isArray(event.data?.closed_todo_ids)) closedTodoIds = event.data.closed_todo_ids;
      return fold(run, event);
    },
    content: (run, isRunning, close) => {
      // The sheet closes before the approval is opened.
      const decide = () => {
        close();
        toApproval(run);
      };
      // While the run goes on, its progress is drawn as it is. Afterwards the concluded form is
      // preferred, if there is one.
      return html`${timeline((!isRunning && conclude(run)) || run, { isRunning, recordId: run.snapshot?.record_id })}
        ${!isRunning && awaitsApproval(run)
          ? html`<button type="button" class="button wide" @click=${decide}>${icon('warning')}查看待确认</button>`
          : nothing}`;
    },
    // The final message clears earlier warnings: any left came after it.
    hasFailed: (run) => ['error', 'aborted'].includes(statusOf(run) ?? '') || run.warnings.length > 0,
  });
  // Without a final state there is no summary, no refresh and no `onDone`.
  if (!ended) return;
  const toolN = ended.steps.length;
  // Steps with a path count as output, and are also among the tools: 5 steps, 2 of them with a
  // path, read as 5 tools and 2 outputs.
  const artiN = ended.steps.filter(({ path }) => path).length;
  toast(`${title} · 调了 ${toolN} 个工具 · ${artiN} 产出`);
  // Neither refresh is waited for, so `onDone` can't count on new lists.
  void App.loadList().catch(() => undefined);
  void todos.load().catch(() => undefined);
  try {
    onDone?.({ runStatus: statusOf(ended) ?? 'running', toolN, artiN, closedTodoIds });
  } catch (error) {
    // An exception from `onDone` is reported globally and doesn't make the finished run reject.
    reportError(error);
  }
}

const work = (sign: IconName, title: string, records: Recording[], endpoint: string, request: object) =>
  streamCrossAction({ title, icon: sign, endpoint, body: { record_ids: records.map(({ id }) => id), ...request } });

export async function launchCrossRun(prompt?: string): Promise<void> {
  const records = (await loaded()).slice(0, 10);
  // Counted after the cut, so that title and prompt name the number really sent: 10 for a list of
  // 14.
  const count = records.length;
  if (!count) return;
  await work('globe', `跨 ${count} 条录音找规律 · founder`, records, API.agentCrossRun, {
    role: 'founder',
    prompt: prompt || `通读这 ${count} 条录音，找出反复出现的主题、未闭环的待办、跨会议的决策矛盾，并真调工具去落地。`,
  });
}

export async function launchWeeklyReport(): Promise<void> {
  // An empty list stays empty here, and the check below then starts nothing.
  const records = ofThisWeek(await loaded());
  const title = `生成本周周报 · 基于 ${records.length} 段录音`;
  if (records.length) await work('chart', title, records, API.agentCrossBatch, { mode: 'weekly', role: 'founder' });
}

export async function launchKnowledgeArchive(): Promise<void> {
  const records = (await loaded()).slice(0, 20);
  const title = `整理知识库 · 抽人物 / 项目 / 关系（${records.length} 段）`;
  if (records.length) await work('document', title, records, API.agentCrossBatch, { mode: 'archive', role: 'founder' });
}

export async function launchBatchL0(): Promise<void> {
  const all = await loaded();
  if (!all.length) return;
  if (!todos.list) await todos.load().catch(() => undefined);
  const { records, count } = withSimpleTodos(all, todos.list ?? []);
  await work('spark', `L0 批量执行 · ${count} 条待办（来自 ${records.length} 段录音）`, records, API.agentCrossBatch, { mode: 'batch_l0', role: 'pm' });
}

const ACTS = { weekly: launchWeeklyReport, archive: launchKnowledgeArchive, cross: () => launchCrossRun(), 'batch-todos': launchBatchL0 };
export type CrossAct = keyof typeof ACTS;

/** Actions started a moment ago, to ignore the second tap of a double tap. */
const starting = new Set<string>();
const DOUBLE_TAP_MS = 1500;

export function dispatchCrossAct(act = ''): void {
  // Only the table's own keys pass, so an empty name or an inherited one such as "toString" does
  // nothing. This also makes the cast below valid.
  if (!Object.hasOwn(ACTS, act) || starting.has(act)) return;
  starting.add(act);
  // The lock is per action and runs from the tap, not until the end of the run. Other actions can
  // start meanwhile.
  setTimeout(() => starting.delete(act), DOUBLE_TAP_MS);
  void ACTS[act as CrossAct]();
}
