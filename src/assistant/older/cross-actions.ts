import { App, timeOf, toast, type IconName, type Recording } from '../../core';
import { todos, type Todo } from '../../core/todos';
import { API } from '../../net';
import { fold, nothingYet } from '../runs/progress';
import { riskOf } from './levels';
import { statusOf } from './role-runs';
import { timeline } from './timeline';
import { workInSheet } from './work-sheet';

// The assistant at work on many recordings at once.

const WEEK_MS = 7 * 86_400_000;

/** This week's, unless that is too little to tell of. */
export function ofThisWeek(records: Recording[], now = Date.now()): Recording[] {
  // With 2 recent recordings of 30, the first 10 of all are taken; with 25 recent ones, the first
  // 20 of those.
  const recent = records.filter((record) => timeOf(record) >= now - WEEK_MS);
  return recent.length < 3 ? records.slice(0, 10) : recent.slice(0, 20);
}

/** Those with todos that need nobody's consent; all, when there are none. */
export function withSimpleTodos(records: Recording[], all: Todo[]): { records: Recording[]; count: number } {
  const known = new Set(records.map(({ id }) => id));
  const simple = all.filter((todo) => riskOf(todo) === 'L0' && known.has(todo.record_id ?? ''));
  const holding = new Set(simple.map(({ record_id }) => record_id));
  return { records: (holding.size ? records.filter(({ id }) => holding.has(id)) : records).slice(0, 15), count: simple.length };
}

async function loaded(): Promise<Recording[]> {
  // A failed load is treated like an empty list: the user is told, and the callers stop at the
  // empty result.
  if (App.records.length === 0) await App.loadList().catch(() => undefined);
  if (App.records.length === 0) toast('还没有录音，无法跨录音处理');
  return App.records;
}

async function work(icon: IconName, title: string, records: Recording[], address: string, request: object): Promise<void> {
  const ended = await workInSheet({
    title,
    icon,
    address,
    request: { record_ids: records.map(({ id }) => id), ...request },
    begin: nothingYet,
    fold,
    // The drafts of the steps are looked up under the recording named in the snapshot; until there
    // is one, steps open without a draft.
    content: (run, isRunning) => timeline(run, { isRunning, recordId: run.snapshot?.record_id }),
    hasFailed: (run) => statusOf(run) === 'error',
  });
  // After a lost connection, workInSheet has already told the user.
  if (!ended) return;
  const { steps } = ended;
  toast(`${title} · 调了 ${steps.length} 个工具 · ${steps.filter(({ path }) => path).length} 产出`);
  // Reloading is not awaited, and a failure is ignored, since the run itself has ended.
  void App.loadList().catch(() => undefined);
  void todos.load().catch(() => undefined);
}

export async function launchCrossRun(prompt?: string): Promise<void> {
  const records = (await loaded()).slice(0, 10);
  const count = records.length;
  if (!count) return;
  await work('globe', `跨 ${count} 条录音找规律 · founder`, records, API.agentCrossRun, {
    role: 'founder',
    prompt: prompt || `通读这 ${count} 条录音，找出反复出现的主题、未闭环的待办、跨会议的决策矛盾，并真调工具去落地。`,
  });
}

export async function launchWeeklyReport(): Promise<void> {
  const records = ofThisWeek(await loaded());
  // ofThisWeek falls back to older recordings, so this is empty only when there are none at all.
  if (records.length) await work('chart', `生成本周周报 · 基于 ${records.length} 段录音`, records, API.agentCrossBatch, { mode: 'weekly', role: 'founder' });
}

export async function launchKnowledgeArchive(): Promise<void> {
  const records = (await loaded()).slice(0, 20);
  if (records.length) await work('document', `整理知识库 · 抽人物 / 项目 / 关系（${records.length} 段）`, records, API.agentCrossBatch, { mode: 'archive', role: 'founder' });
}

export async function launchBatchL0(): Promise<void> {
  const all = await loaded();
  if (!all.length) return;
  if (!todos.list) await todos.load().catch(() => undefined);
  const { records, count } = withSimpleTodos(all, todos.list ?? []);
  await work('spark', `L0 批量执行 · ${count} 条待办（来自 ${records.length} 段录音）`, records, API.agentCrossBatch, { mode: 'batch_l0', role: 'pm' });
}
