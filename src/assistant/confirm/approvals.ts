import { emit, latest, on, parseTime, type Recording } from '../../core';
import { hasOwnText } from '../../core/drafts/draft';
import { isOutcomeOpen, mayChange, type Decision } from '../../core/drafts/decision';
import { decisionsOn, draftId } from '../../core/drafts/stored-decisions';
import { onReturn } from '../../core/moments/on-return';
import { typed } from '../../core/ui/typed';
import { API, read, whenUserLeaves } from '../../net';
import { isAtWork, type AgentRun } from '../runs/agent-run';
import { reasonOf } from '../runs/reason';
import { isBeingDecided, setAttempt, toastAbout } from './attempts';
import { decide, isLocked, offeredGroups, readRuns } from './decide';
import { actionsIn, deedOf, draftedAt, idOf, type ApprovalGroup, type PendingDraft } from './groups';
import { editKey } from './text';
import { storeDecision } from './track-decisions';

// The drafts of one recording that wait for a decision, as they are on screen.

interface Shown {
  recordId: string;
  state: 'loading' | 'failed' | 'ready';
  runs: AgentRun[];
  /** The drafts of the runs by action, from `actionsIn`. */
  actions: PendingDraft[][];
  /** Why the runs couldn't be read. */
  problem?: string;
  /** Actions that the user has refused earlier. The assistant doesn't draft them again unless asked to. */
  refused: { label?: string }[];
}

const nothing: Shown = { recordId: '', state: 'loading', runs: [], actions: [], refused: [] };

export let shown = nothing;
const loading = latest();

function update(change: Partial<Shown>): void {
  shown = { ...shown, ...change };
  emit('approvals-changed');
}

export const groups = (): ApprovalGroup[] => offeredGroups(shown.recordId, shown.actions);

/** A run that takes longer is taken for dead. */
const MOST_WORK_MS = 5 * 60_000;

const decisions = () => decisionsOn(shown.recordId);

/** Runs that this page doesn't follow, and that may still draft: those of the chat, or begun before a reload. */
function runsAtWork(): AgentRun[] {
  const isRecent = ({ created_at }: AgentRun) => Math.abs(Date.now() - (parseTime(created_at)?.getTime() ?? 0)) < MOST_WORK_MS;
  return groups().length === 0 ? shown.runs.filter((run) => isAtWork(run) && isRecent(run)) : [];
}

const isDecidedOn = (run: AgentRun) => decisions().some(({ id }) => id.startsWith(draftId(run.id, '')));

/** Whether first drafts are being written. A run also goes on after the user has decided on its drafts, to finish its work. */
export const isStillDrafting = (): boolean => runsAtWork().some((run) => !isDecidedOn(run));

/** What a run that has ended without a draft says about it. Undefined while there is no such run. */
export function whyNothing(runId?: string): string | undefined {
  const run = shown.runs.find(({ id }) => id === runId);
  return run && !isDecidedOn(run) ? run.final_message || '起草没有完成，请重试' : undefined;
}

const isAwaitingOutcome = (): boolean => decisions().some(({ decision }) => mayChange(decision, Date.now()) && !decision.isCopy);

/** Whether an approval is under way. Some services don't list its draft meanwhile. */
export const isSending = (): boolean => decisions().some(({ decision }) => isOutcomeOpen(decision) && decision.approved);

const mayBeOut = (decision: Decision) => decision.approved && decision.state !== 'gone';

/** Whether a draft of the recording may have been sent: drafted again, the same action would go out twice. */
export const hasSent = (): boolean =>
  decisions().some(({ decision }) => mayBeOut(decision))
  || shown.runs.some(({ artifacts }) => artifacts?.some((one) => one.sent && hasOwnText(one)));

/**
 * Whether another draft of the same action may have been sent. A slow role may draft an action again after its approval. A
 * version from the general chat has no recording, and may be one of any recording's draft: there, only what was sent since
 * this draft was written counts. What was sent before may be the mail of last week.
 */
export function isSentAsAnother(draft: PendingDraft): boolean {
  const deed = deedOf(draft);
  const versions = decisionsOn(shown.recordId ? '' : undefined).filter(({ decision }) => decision.toldAt > draftedAt(draft));
  return [...decisions(), ...versions].some(({ id, decision }) => mayBeOut(decision) && decision.deed === deed && id !== idOf(draft));
}

/**
 * Drafts that are decided on or no longer exist, while the user's own text perhaps wasn't sent: another window may have sent
 * the drafted one.
 */
export const goneDrafts = () => decisions().flatMap(({ id, decision }) => {
  const body = typed.text(editKey(id), decision.body);
  return isOutcomeOpen(decision) || !body ? [] : [{ id, decision: { ...decision, body } }];
});

export function dismissGone(id: string, decision: Decision): void {
  storeDecision(shown.recordId, id, decision.state === 'gone' ? undefined : { ...decision, body: undefined });
  typed.forget(editKey(id));
  emit('approvals-changed');
}

/** Reads the drafts of a recording. With `keepOld`, the ones on screen stay when that fails. */
export async function load(recordId: string, keepOld = false): Promise<void> {
  const isNewest = loading.begin();
  if (shown.recordId !== recordId) update({ ...nothing, recordId });
  // Without the earlier drafts: their buttons would appear under the finger that repeats a failed read.
  else if (shown.state === 'failed') update({ state: 'loading', actions: [] });
  try {
    const runs = await readRuns(recordId, { retries: 2 });
    if (!isNewest()) return;
    update({ state: 'ready', runs, actions: actionsIn(runs) });
    if (groups().length === 0) await readRefused(recordId, isNewest);
  } catch (error) {
    if (isNewest() && !(keepOld && shown.state === 'ready')) update({ state: 'failed', problem: reasonOf(error, '请稍后再试') });
  }
}

const LOOK_AGAIN_MS = 3000;

/** For screens with drafts: reads them again while the outcome of a run or a decision is open, and when the user returns. */
export function followOutcomes(signal: AbortSignal): void {
  const look = () => load(shown.recordId, true);
  let since = performance.now();
  let lookedAt = 0;
  // Each look waits for the one before: on a slow connection, it would make its reply outdated.
  const lookAgain = async () => {
    if (signal.aborted) return;
    const now = performance.now();
    const isOpen = runsAtWork().length > 0 || isAwaitingOutcome();
    if (!isOpen || document.hidden) since = now;
    // After a minute, the pauses grow with the wait: the service may be down.
    else if (now - lookedAt >= (now - since) / 20) {
      lookedAt = now;
      await look();
    }
    setTimeout(lookAgain, LOOK_AGAIN_MS);
  };
  setTimeout(lookAgain, LOOK_AGAIN_MS);
  onReturn(look, signal);
}

on('drafts-changed', () => void (shown.recordId && load(shown.recordId, true)));

async function readRefused(recordId: string, isNewest: () => boolean): Promise<void> {
  const record = await read<Recording>(API.record(recordId), { retries: 2 }).catch(() => undefined);
  const refused = Object.values(record?.metadata?.action_ledger ?? {}).filter(({ status }) => status === 'rejected');
  if (isNewest()) update({ refused });
}

export function editText(draft: PendingDraft, text: string): void {
  typed.set(editKey(idOf(draft)), text);
  if (!isBeingDecided(idOf(draft))) setAttempt(idOf(draft));
}

/** Discards the user's own text in favour of the assistant's latest one. */
export function dropEdit(draft: PendingDraft): void {
  if (isLocked(shown.recordId, idOf(draft))) return;
  typed.forget(editKey(idOf(draft)));
  setAttempt(idOf(draft));
}

/** Decides on an action that is on screen. True once the decision is carried out. */
export async function decideHere(group: ApprovalGroup, approved: boolean): Promise<boolean> {
  const { recordId } = shown;
  const decision = await decide(recordId, group, approved);
  if (!decision) return false;
  const outcome = decision.state === 'refused' ? '已撤回' : `已确认 ✓${decision.hasMade ? ' 已生成内容' : ''}`;
  toastAbout(recordId, decision.subject, outcome);
  return true;
}

whenUserLeaves(() => {
  loading.begin();
  update(nothing);
});
