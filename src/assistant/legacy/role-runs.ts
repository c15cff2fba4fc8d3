import { App, emit, on, parseTime, toast } from '../../core';
import { API, listOf, read, send, ServiceError, userSignal, whenUserLeaves } from '../../net';
import { streamEvents, type AgentRunSnapshot } from '../../net/event-stream';
import { shown } from '../confirm/approvals';
import { isAtWork, type AgentRun } from '../runs/agent-run';
import { reasonOf } from '../runs/reason';
import { conclude, fold, nothingYet, statusOf, type RunProgress } from '../../core/answers/progress';
import { entriesOf, stepCounts } from './timeline';

// Runs of the assistant on the open recording, each in one of its roles. The latest run of each recording and role is kept until
// the page is reloaded.

declare module '../../core/events' {
  interface AppEvents {
    'role-runs-changed': void;
  }
}

export const ROLES = ['pm', 'dev', 'designer', 'ops', 'marketing', 'founder'];

export interface RoleRun {
  recordId: string;
  role: string;
  /** The result that the user has ordered; without one, the role works on its own tasks. */
  wish?: { outcome: string; prompt: string };
  isRunning: boolean;
  progress: RunProgress;
  problem?: string;
  /** When the run was requested. */
  askedAt?: number;
  /** A further instruction that the run is working on. */
  asking?: string;
}

const runs = new Map<string, RoleRun>();

const keyOf = ({ recordId, role }: Pick<RoleRun, 'recordId' | 'role'>) => `${recordId}::${role}`;

export const roleRun = (recordId: string, role: string) => runs.get(keyOf({ recordId, role }));

const change = (run: RoleRun, changed: Partial<RoleRun>) => {
  Object.assign(run, changed);
  emit('role-runs-changed');
};

const hasFailed = ({ isRunning, problem, progress }: RoleRun) =>
  !isRunning && (problem !== undefined || ['error', 'aborted'].includes(statusOf(progress) ?? ''));

/** Starts a run, unless the role has one that goes on or has succeeded. */
export async function launchAgentRun(role: string): Promise<void> {
  const recordId = App.activeRecord?.id;
  if (!recordId) return;
  const known = roleRun(recordId, role);
  if (known && !hasFailed(known)) return;
  await start(known?.problem && !known.wish ? known : { recordId, role, isRunning: true, progress: nothingYet });
}

/** Starts a new run for each order, but only one for a double tap. */
export async function launchOutcomeRun(role: string, outcome: string, prompt: string): Promise<void> {
  const recordId = App.activeRecord?.id;
  if (!recordId) return toast('请先选一条录音');
  const known = roleRun(recordId, role);
  const isSame = known?.wish?.outcome === outcome;
  if (isSame && known.isRunning) return;
  const run: RoleRun = isSame && known.problem
    ? known
    : { recordId, role, wish: { outcome, prompt }, isRunning: true, progress: nothingYet };
  await start(run);
  if (hasFailed(run) || run.isRunning) return;
  const { made, pending } = stepCounts(run.progress);
  toast(`${outcome} · ${made} 产出${pending ? ` · ${pending} 待确认` : ''}`);
}

/** Starts a run, or follows one whose connection was lost. */
async function start(run: RoleRun): Promise<void> {
  const signal = userSignal();
  runs.set(keyOf(run), run);
  change(run, { isRunning: true, problem: undefined });
  try {
    if (!run.askedAt || !(await recoverRun(run, signal))) await request(run, signal);
  } catch (error) {
    if (!signal.aborted) change(run, { problem: problemOf(run, error) });
  }
  if (signal.aborted) return;
  change(run, { isRunning: false });
  emit('drafts-changed');
}

const problemOf = ({ wish }: RoleRun, error: unknown) => `${wish ? `「${wish.outcome}」启动失败` : '流式连接失败'}: ${reasonOf(error)}`;

/** Ids of runs that belong to an entry here: none of them is taken for a lost run of another entry. */
const knownIds = new Set<string>();

async function request(run: RoleRun, signal: AbortSignal): Promise<void> {
  const { recordId, role, wish } = run;
  change(run, { askedAt: Date.now(), progress: nothingYet });
  try {
    for await (const event of streamEvents(API.agentRunStream, { record_id: recordId, role, ...wish }, { signal })) {
      change(run, { progress: fold(run.progress, event) });
      if (run.progress.id) knownIds.add(run.progress.id);
    }
    if (!run.progress.snapshot && !conclude(run.progress)) throw new Error('the answer broke off');
  } catch (error) {
    if (signal.aborted) return;
    change(run, { problem: problemOf(run, error) });
    if (await recoverRun(run, signal)) return;
    if (wish || run.progress.id) throw error;
    const snapshot = await send<AgentRunSnapshot>('POST', API.agentRuns, { record_id: recordId, role });
    change(run, { progress: { ...nothingYet, snapshot }, problem: undefined });
  }
}

const CLOCKS_DIFFER_MS = 60_000;
const LOOK_AGAIN_MS = 3000;
const MOST_LOOKS = 100;

/**
 * Looks for a lost run at the service, and follows it to its end. False when the service has not begun the run: only then may it
 * be started again, or its todos and drafts would exist twice.
 */
async function recoverRun(run: RoleRun, signal: AbortSignal): Promise<boolean> {
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    const { runs: listed } = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(run.recordId), { retries: 2, signal });
    const snapshot = listOf(listed).find((one) => isSameRun(run, one));
    if (!snapshot) return looks > 0;
    knownIds.add(snapshot.id);
    change(run, { progress: { ...run.progress, id: snapshot.id, snapshot }, problem: undefined });
    if (!isAtWork(snapshot)) return true;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    signal.throwIfAborted();
  }
  throw new Error('still at work');
}

/** A run that was lost before it had an id is recognised by its role and its time. */
function isSameRun({ role, askedAt = 0, progress }: RoleRun, { id, role: itsRole, created_at }: AgentRun): boolean {
  if (progress.id) return id === progress.id;
  const age = askedAt - (parseTime(created_at)?.getTime() ?? 0);
  return itsRole === role && !knownIds.has(id) && Math.abs(age) < CLOCKS_DIFFER_MS;
}

const timesAsked = ({ progress }: RoleRun) => entriesOf(progress).filter((entry) => 'asked' in entry).length;

/** Continues an ended run with a further instruction. False when that fails. */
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
    // Perhaps only the answer was lost: repeating the instruction would carry it out twice.
    const isRefused = error instanceof ServiceError && error.isRefusal;
    if (!isRefused) await recoverRun(run, signal).catch(() => false);
    change(run, { asking: undefined });
    if (timesAsked(run) > before) return true;
    if (!signal.aborted) toast(`追问失败: ${reasonOf(error)}`);
    return false;
  }
}

/** Decisions change the state of their run. */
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
  knownIds.clear();
});
