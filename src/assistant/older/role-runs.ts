import { App, emit, on, toast } from '../../core';
import { API, listOf, read, send, streamEvents, whenUserLeaves, type AgentRunSnapshot } from '../../net';
import { briefing } from '../briefing';
import { reasonOf, shown } from '../confirm/approvals';
import { conclude, fold, nothingYet, type RunProgress } from '../runs/progress';
import { userStays } from './stay';
import { stepCounts } from './timeline';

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
  /** What the user has asked it further, while it works on that. */
  asking?: string;
}

const runs = new Map<string, RoleRun>();

const keyOf = ({ recordId, role }: Pick<RoleRun, 'recordId' | 'role'>) => `${recordId}::${role}`;

export const roleRun = (recordId: string, role: string) => runs.get(keyOf({ recordId, role }));

export const statusOf = ({ snapshot, status }: RunProgress) => snapshot?.status ?? status;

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
  if (!known || hasFailed(known)) await start({ recordId, role, isRunning: true, progress: nothingYet });
}

/** Always a new run, but the second tap of a double tap starts none. */
export async function launchOutcomeRun(role: string, outcome: string, prompt: string): Promise<void> {
  const recordId = App.activeRecord?.id;
  if (!recordId) return toast('请先选一条录音');
  const known = roleRun(recordId, role);
  if (known?.isRunning && known.wish?.outcome === outcome) return;
  const run: RoleRun = { recordId, role, wish: { outcome, prompt }, isRunning: true, progress: nothingYet };
  await start(run);
  if (hasFailed(run) || run.isRunning) return;
  const { made, pending } = stepCounts(run.progress);
  toast(`${outcome} · ${made} 产出${pending ? ` · ${pending} 待确认` : ''}`);
}

async function start(run: RoleRun): Promise<void> {
  const signal = userStays();
  const { recordId, role, wish } = run;
  runs.set(keyOf(run), run);
  change(run, {});
  try {
    for await (const event of streamEvents(API.agentRunStream, { record_id: recordId, role, ...wish }, { signal })) {
      change(run, { progress: fold(run.progress, event) });
    }
    if (!run.progress.snapshot && !conclude(run.progress)) throw new Error('the answer broke off');
  } catch (error) {
    if (signal.aborted) return;
    const problem = wish ? `「${wish.outcome}」启动失败: ${reasonOf(error)}` : `流式连接失败: ${reasonOf(error)}`;
    change(run, { problem });
    const snapshot = await withoutStream(run).catch(() => undefined);
    if (signal.aborted) return;
    if (snapshot) change(run, { progress: { ...run.progress, snapshot }, problem: undefined });
  }
  change(run, { isRunning: false });
  void briefing.refreshRuns();
}

/** A run that has begun is never begun again, or everything that it enters or drafts would be there twice. */
async function withoutStream({ recordId, role, wish, progress: { id } }: RoleRun): Promise<AgentRunSnapshot | undefined> {
  if (!id) return wish ? undefined : send<AgentRunSnapshot>('POST', API.agentRuns, { record_id: recordId, role });
  const { runs: all } = await read<{ runs?: AgentRunSnapshot[] }>(API.agentRunsOf(recordId));
  return listOf(all).find((run) => run.id === id && run.status !== 'running' && run.status !== 'queued');
}

/** Has a run that has stopped go on. False when it didn't. */
export async function continueAgentRun(role: string, instruction: string): Promise<boolean> {
  const run = App.activeRecord && roleRun(App.activeRecord.id, role);
  if (!App.activeRecord || !instruction.trim() || run?.asking) return false;
  const id = run?.progress.snapshot?.id ?? run?.progress.id;
  if (!run || !id) {
    toast('请先启动 agent 再追问');
    return false;
  }
  const signal = userStays();
  change(run, { asking: instruction });
  try {
    const snapshot = await send<AgentRunSnapshot>('POST', API.agentContinue(id), { instruction });
    if (signal.aborted) return false;
    change(run, { progress: { ...run.progress, snapshot }, asking: undefined });
    void briefing.refreshRuns();
    return true;
  } catch (error) {
    change(run, { asking: undefined });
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

whenUserLeaves(() => runs.clear());
