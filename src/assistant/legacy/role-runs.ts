import { App, emit, on, parseTime, toast } from '../../core';
import { API, send, ServiceError, userSignal, whenUserLeaves } from '../../net';
import { streamEvents, type AgentRunSnapshot } from '../../net/event-stream';
import { shown } from '../confirm/approvals';
import type { AgentRun } from '../runs/agent-run';
import { followRun } from '../runs/follow';
import { reasonOf } from '../runs/reason';
import { conclude, fold, nothingYet, statusOf, type RunProgress } from '../../core/answers/progress';
import { momentsOf, stepCounts } from './timeline';

// The assistant at work on the open recording, in one of its roles. Of each recording and role the latest run is kept
// while the page lives.

declare module '../../core/events' {
  interface AppEvents {
    'role-runs-changed': void;
  }
}

export const ROLES = ['pm', 'dev', 'designer', 'ops', 'marketing', 'founder'];

export interface RoleRun {
  recordId: string;
  role: string;
  /** What the user wants of it; without one it does what its role does. */
  wish?: { outcome: string; prompt: string };
  isRunning: boolean;
  progress: RunProgress;
  problem?: string;
  /** When the service was asked for it. */
  askedAt?: number;
  /** What the user has asked it further, while it works on that. */
  asking?: string;
}

const runs = new Map<string, RoleRun>();

const keyOf = ({ recordId, role }: Pick<RoleRun, 'recordId' | 'role'>) => `${recordId}::${role}`;

export const roleRun = (recordId: string, role: string) => runs.get(keyOf({ recordId, role }));

const change = (run: RoleRun, changed: Partial<RoleRun>) => {
  Object.assign(run, changed);
  emit('role-runs-changed');
};

const hasFailed = ({ isRunning, problem, progress }: RoleRun) => !isRunning && (problem !== undefined || ['error', 'aborted'].includes(statusOf(progress) ?? ''));

/** A run that goes on or has ended well isn't started again. */
export async function launchAgentRun(role: string): Promise<void> {
  const recordId = App.activeRecord?.id;
  if (!recordId) return;
  const known = roleRun(recordId, role);
  if (!known || hasFailed(known)) await start(known?.problem && !known.wish ? known : { recordId, role, isRunning: true, progress: nothingYet });
}

/** Always a new run, but the second tap of a double tap starts none. */
export async function launchOutcomeRun(role: string, outcome: string, prompt: string): Promise<void> {
  const recordId = App.activeRecord?.id;
  if (!recordId) return toast('请先选一条录音');
  const known = roleRun(recordId, role);
  const isSame = known?.wish?.outcome === outcome;
  if (isSame && known.isRunning) return;
  const run: RoleRun = isSame && known.problem ? known : { recordId, role, wish: { outcome, prompt }, isRunning: true, progress: nothingYet };
  await start(run);
  if (hasFailed(run) || run.isRunning) return;
  const { made, pending } = stepCounts(run.progress);
  toast(`${outcome} · ${made} 产出${pending ? ` · ${pending} 待确认` : ''}`);
}

/** Starts a run, or goes on with one whose connection was lost. */
async function start(run: RoleRun): Promise<void> {
  const signal = userSignal();
  runs.set(keyOf(run), run);
  change(run, { isRunning: true, problem: undefined });
  try {
    if (!run.askedAt || !(await isFound(run, signal))) await ask(run, signal);
  } catch (error) {
    if (!signal.aborted) change(run, { problem: problemOf(run, error) });
  }
  if (signal.aborted) return;
  change(run, { isRunning: false });
  emit('drafts-changed');
}

const problemOf = ({ wish }: RoleRun, error: unknown) => `${wish ? `「${wish.outcome}」启动失败` : '流式连接失败'}: ${reasonOf(error)}`;

/** Told of by a stream or found on record: none of them is taken for another one. */
const told = new Set<string>();

async function ask(run: RoleRun, signal: AbortSignal): Promise<void> {
  const { recordId, role, wish } = run;
  change(run, { askedAt: Date.now(), progress: nothingYet });
  try {
    for await (const event of streamEvents(API.agentRunStream, { record_id: recordId, role, ...wish }, { signal })) {
      change(run, { progress: fold(run.progress, event) });
      if (run.progress.id) told.add(run.progress.id);
    }
    if (!run.progress.snapshot && !conclude(run.progress)) throw new Error('the answer broke off');
  } catch (error) {
    if (signal.aborted) return;
    change(run, { problem: problemOf(run, error) });
    if (await isFound(run, signal)) return;
    if (wish || run.progress.id) throw error;
    const snapshot = await send<AgentRunSnapshot>('POST', API.agentRuns, { record_id: recordId, role });
    change(run, { progress: { ...nothingYet, snapshot }, problem: undefined });
  }
}

const CLOCKS_DIFFER_MS = 60_000;

/**
 * Whether the service has begun a run whose connection was lost; it is followed to its end. One that has begun is never
 * begun again, or everything that it enters or drafts would be there twice.
 */
async function isFound(run: RoleRun, signal: AbortSignal): Promise<boolean> {
  let isThere = false;
  for await (const snapshot of followRun(run.recordId, (one) => isRecordOf(run, one), signal)) {
    isThere = true;
    told.add(snapshot.id);
    change(run, { progress: { ...run.progress, id: snapshot.id, snapshot }, problem: undefined });
  }
  return isThere;
}

/** A run that was lost before it had an id is known by its role and its time. */
function isRecordOf({ role, askedAt = 0, progress }: RoleRun, { id, role: itsRole, created_at }: AgentRun): boolean {
  if (progress.id) return id === progress.id;
  const age = askedAt - (parseTime(created_at)?.getTime() ?? 0);
  return itsRole === role && !told.has(id) && Math.abs(age) < CLOCKS_DIFFER_MS;
}

const timesAsked = ({ progress }: RoleRun) => momentsOf(progress).filter((moment) => 'asked' in moment).length;

/** Has a run that has stopped go on. False when it didn't. */
export async function continueAgentRun(role: string, instruction: string): Promise<boolean> {
  const run = App.activeRecord && roleRun(App.activeRecord.id, role);
  if (!App.activeRecord || !instruction.trim() || run?.asking) return false;
  const id = run?.progress.snapshot?.id ?? run?.progress.id;
  if (!run || !id) {
    toast('请先启动 agent 再追问');
    return false;
  }
  const signal = userSignal();
  const before = timesAsked(run);
  change(run, { asking: instruction });
  try {
    const snapshot = await send<AgentRunSnapshot>('POST', API.agentContinue(id), { instruction });
    if (signal.aborted) return false;
    change(run, { progress: { ...run.progress, snapshot }, asking: undefined });
    emit('drafts-changed');
    return true;
  } catch (error) {
    // Only the answer may have been lost; asked once more, the run would do it all again.
    const isRefused = error instanceof ServiceError && error.isRefusal;
    if (!isRefused) await isFound(run, signal).catch(() => false);
    change(run, { asking: undefined });
    if (timesAsked(run) > before) return true;
    if (!signal.aborted) toast(`追问失败: ${reasonOf(error)}`);
    return false;
  }
}

/** Once the user has decided on its actions, a run no longer waits. */
on('approvals-changed', () => {
  if (shown.state !== 'ready') return;
  for (const run of runs.values()) {
    const { snapshot } = run.progress;
    const now = shown.runs.find(({ id }) => id === snapshot?.id);
    if (now && now !== snapshot && !run.isRunning && !run.asking) change(run, { progress: { ...run.progress, snapshot: now } });
  }
});

whenUserLeaves(() => {
  runs.clear();
  told.clear();
});
