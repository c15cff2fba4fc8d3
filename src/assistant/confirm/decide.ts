import { App, emit, recordings, toast } from '../../core';
import { approvalsOf, draftOf, hasOwnText } from '../../core/drafts/draft';
import { afterAnswer, isOutcomeOpen, mayDecide, type Answer, type Decision } from '../../core/drafts/decision';
import { decisionOn, decisionsOn, isOffered } from '../../core/drafts/stored-decisions';
import { API, listOf, read, send, ServiceError, userSignal, type AskOptions } from '../../net';
import { withLock } from '../../net/lock';
import { beginWork } from '../../net/unrepeatable';
import type { AgentRun } from '../runs/agent-run';
import { reasonOf } from '../runs/reason';
import { withAges } from './ages';
import { visibleTextOf } from './details';
import { actionsIn, deedOf, draftsOf, groupApprovals, idOf, waitingIn, type ApprovalGroup, type PendingDraft } from './groups';
import { showFailure, isBeingDecided, toastAbout, setAttempt, attemptOn } from './attempts';
import { isEdited, textToSend } from './text';
import { newDecision, storeDecision, updateDecisions, type Outcome } from './track-decisions';

// The only module that approves or refuses drafts. Each action goes out at most once, and exactly as the user has read it.
// When the answer to a decision is lost, its outcome is found out before another decision is accepted.

/** A decision on the draft is being sent, or may have been carried out: the text is read-only, and no other decision is accepted. */
export const isLocked = (recordId: string, id: string): boolean => isBeingDecided(id) || isOutcomeOpen(decisionOn(recordId, id));

const STILL_WORKING = '上一次操作可能还在处理，请一分钟后再试';
const HANDLED = '这条已经处理过了';
const GONE = '该草稿已处理或已过期';
const LOST = '网络异常';

export function offeredGroups(recordId: string, actions: PendingDraft[][]): ApprovalGroup[] {
  const open = actions.map((drafts) => drafts.filter((draft) => isOffered(recordId, idOf(draft)))).filter(({ length }) => length > 0);
  return groupApprovals(open, (id) => isEdited(id) || attemptOn(id) !== undefined || decisionOn(recordId, id) !== undefined);
}

/** Reads the runs of a recording, updates the decisions on their drafts, and sends refusals again that haven't arrived. */
export async function readRuns(recordId: string, options?: AskOptions): Promise<AgentRun[]> {
  const readAt = Date.now();
  const answer = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { ...options, anew: true });
  const runs = listOf(answer.runs, { lists: ['artifacts'] }).map((run) => ({ ...run, pending_approvals: approvalsOf(run) }));
  for (const outcome of updateDecisions(recordId, runs, readAt)) reportOutcome(recordId, outcome);
  resendRefusals(recordId, waitingIn(runs));
  return withAges(recordId, runs);
}

function resendRefusals(recordId: string, drafts: PendingDraft[]): void {
  const lost = drafts
    .map((draft) => ({ draft, decision: decisionOn(recordId, idOf(draft)) }))
    .filter(({ decision }) => decision && mayDecide(false, decision, []));
  for (const isCopy of [true, undefined] as const) {
    refuse(recordId, lost.filter(({ decision }) => decision!.isCopy === isCopy).map(({ draft }) => draft), isCopy).catch(() => undefined);
  }
}

function reportOutcome(recordId: string, { id, before, now }: Outcome): void {
  // An attempt under way reports its own outcome.
  if (before.isCopy || isBeingDecided(id) || isOutcomeOpen(now)) return;
  const { subject, approved, reason = LOST } = before;
  if (!now) return showFailure(recordId, id, subject, { approved, problem: `操作失败：${reason}。`, mayRetry: true });
  toastAbout(recordId, subject, now.state === 'gone' ? GONE : HANDLED, false);
  refreshDrafts(recordId);
}

function refreshDrafts(recordId: string): void {
  emit('drafts-changed');
  // The detail of the recording lists its drafts. Those of the general chat have none.
  if (recordId) void recordings.refresh(recordId);
}

/**
 * Serialises the approvals and refusals of one action in all open windows, by its deed: the second one finds the draft decided,
 * and can't report its own text as sent.
 */
function decideInTurn(recordId: string, deed: string, step: () => Promise<void>): Promise<void> {
  const signal = userSignal();
  return withLock(`kx-approvals-${recordId} ${deed}`, () => {
    signal.throwIfAborted();
    return step();
  });
}

/** Shown as a toast, not as a problem on the card: the card is gone, or shows the state itself. */
class Notice extends Error {}

/** Approves or refuses an action. Resolves with the decision once it is carried out; else the user has been told the reason. */
export async function decide(recordId: string, group: ApprovalGroup, approved: boolean): Promise<Decision | undefined> {
  const id = idOf(group);
  const { subject } = draftOf(group.approval);
  if (isBeingDecided(id)) return undefined;
  const { problem, ...text } = approved ? textToSend(group) : {};
  if (problem) {
    showFailure(recordId, id, subject, { approved, problem });
    return undefined;
  }
  const signal = userSignal();
  const end = beginWork();
  setAttempt(id, { approved });
  try {
    await decideInTurn(recordId, deedOf(group), () => sendDecision(recordId, group, approved, text));
    const decision = await awaitOutcome(recordId, id);
    setAttempt(id);
    refreshDrafts(recordId);
    return decision;
  } catch (error) {
    if (signal.aborted) return undefined;
    if (error instanceof Notice) {
      App._lastApproveError = error.message;
      setAttempt(id);
      toastAbout(recordId, subject, error.message);
    } else {
      showFailure(recordId, id, subject, { approved, problem: `操作失败：${reasonOf(error)}。`, mayRetry: true });
    }
    // After a failure too: some services don't list a draft while they work on it, so the last list may lack it.
    refreshDrafts(recordId);
    return undefined;
  } finally {
    end();
  }
}

/** Checks that the draft still waits, as the user has read it, and refuses its copies. */
async function prepare(recordId: string, group: ApprovalGroup, approved: boolean): Promise<void> {
  const id = idOf(group);
  const runs = await readRuns(recordId);
  const others = decisionsOn(recordId).filter((one) => one.id !== id && one.decision.deed === deedOf(group));
  if (!mayDecide(approved, undefined, others.map(({ decision }) => decision))) throw new ServiceError(STILL_WORKING, 409, 'AT_IT');
  const drafts = offeredGroups(recordId, actionsIn(runs)).map(draftsOf).find((all) => all.some((draft) => idOf(draft) === id));
  if (!drafts) throw new Notice(GONE);
  if (approved && readableTextOf(drafts) !== readableTextOf(draftsOf(group))) throw new Notice('草稿刚有更新，请看过后再确认');
  // A refusal of a copy that doesn't arrive is sent again later.
  const copies = group.duplicates.filter((copy) => mayDecide(false, decisionOn(recordId, idOf(copy)), []));
  await refuse(recordId, copies, true).catch(() => undefined);
}

async function sendDecision(recordId: string, group: ApprovalGroup, approved: boolean, text: { edited_body?: string }): Promise<void> {
  const id = idOf(group);
  const signal = userSignal();
  // Another window has been faster.
  const earlier = decisionOn(recordId, id);
  if (isOutcomeOpen(earlier)) throw new ServiceError(STILL_WORKING, 409, 'AT_IT');
  if (earlier) throw new Notice(earlier.state === 'gone' ? (earlier.reason ?? GONE) : HANDLED);
  const body = text.edited_body ?? draftOf(group.approval).body;
  const begin = () => {
    const decision = newDecision(group, approved, approved && hasOwnText(group.approval) ? { body } : {});
    if (!storeDecision(recordId, id, decision)) throw new ServiceError('手机存储空间不足', 0, 'FULL');
    return decision;
  };
  // Stored before it is sent: if the page ends meanwhile, the next one says that it didn't arrive.
  begin();
  await prepare(recordId, group, approved).catch((error: unknown) => {
    if (!signal.aborted) storeDecision(recordId, id);
    throw error;
  });
  signal.throwIfAborted();
  const decision = begin();
  const noteAnswer = (answer: Answer, more?: Partial<Decision>) => {
    storeDecision(recordId, id, afterAnswer({ ...decision, ...more }, answer, decisionOn(recordId, id)));
    emit('approvals-changed');
  };
  emit('approvals-changed');
  try {
    const request = { approval_id: group.approval.id, approved, ...text };
    const address = API.agentApprove(group.run.id);
    const { commit } = await send<{ commit?: { sent_artifact?: unknown } }>('POST', address, request, { key: decision.key });
    noteAnswer('yes', commit?.sent_artifact ? { hasMade: true } : {});
  } catch (error) {
    signal.throwIfAborted();
    if (!(error instanceof ServiceError && error.isRefusal)) return noteAnswer('lost');
    // The gateway gave up waiting, or the service has something against the decision: it may still be working on one about this
    // draft, perhaps on this very one, because browsers may send a request twice.
    if ([409, 502, 504].includes(error.status)) return noteAnswer('lost', { reason: error.message || undefined });
    if (error.status === 404 || error.status === 410) return noteAnswer('over', { reason: error.message || undefined });
    noteAnswer('no');
    const waits = await readRuns(recordId).then((now) => waitingIn(now).some((draft) => idOf(draft) === id), () => true);
    throw waits ? error : new Notice(reasonOf(error));
  }
}

/** Differs when a draft has been added, removed or reworded. */
const readableTextOf = (drafts: PendingDraft[]) => drafts.map((draft) => idOf(draft) + visibleTextOf(draft.approval)).sort().join();

/** Sending a mail may take some seconds. A decision that isn't listed after a minute has not arrived. */
const LOOK_AGAIN_MS = [...Array<number>(5).fill(1000), ...Array<number>(7).fill(10_000)];

/** Resolves with the decision once it is carried out. When its answer was lost, the runs are read until they show the outcome. */
async function awaitOutcome(recordId: string, id: string): Promise<Decision> {
  const signal = userSignal();
  const decision = () => decisionOn(recordId, id);
  const { reason = LOST } = decision() ?? {};
  for (const pause of LOOK_AGAIN_MS) {
    if (!isOutcomeOpen(decision())) break;
    await new Promise((resolve) => setTimeout(resolve, pause));
    signal.throwIfAborted();
    await readRuns(recordId, { timeoutMs: 3000 }).catch(() => undefined);
  }
  const now = decision();
  if (now?.state === 'gone') throw new Notice(now.reason ?? GONE);
  if (isOutcomeOpen(now)) throw new Notice('没有收到回复，请稍后再看');
  if (!now) throw new ServiceError(reason, 0, 'UNSENT');
  if (now.isGuess) throw new Notice(HANDLED);
  return now;
}

/** Refuses drafts in one request. Gives the number that the service has refused. `isCopy`: another draft of their action stays. */
async function refuse(recordId: string, drafts: PendingDraft[], isCopy?: true): Promise<number> {
  if (drafts.length === 0) return 0;
  const signal = userSignal();
  // The refusal of a copy counts as lost from the start: each read sends it again until it is answered, also after a reload.
  const state = isCopy ? 'unknown' : 'going';
  const sent = drafts.map((draft) => ({ id: idOf(draft), decision: newDecision(draft, false, { isCopy, state }) }));
  for (const { id, decision } of sent) storeDecision(recordId, id, decision);
  emit('approvals-changed');
  const noteAnswers = (answers: Answer[]) => {
    sent.forEach(({ id, decision }, index) => {
      storeDecision(recordId, id, afterAnswer(decision, answers[index]!, decisionOn(recordId, id)));
    });
    emit('approvals-changed');
    return answers.filter((answer) => answer === 'yes').length;
  };
  const items = drafts.map(({ run, approval }) => ({ run_id: run.id, approval_id: approval.id, approved: false }));
  try {
    const request = { items, ...(isCopy && { reason: 'dedup' }) };
    const { results = [] } = await send<{ results?: { ok?: boolean }[] }>('POST', API.agentBulk, request);
    return noteAnswers(drafts.map((_, index) => (results[index]?.ok === false ? 'no' : 'yes')));
  } catch (error) {
    signal.throwIfAborted();
    noteAnswers(drafts.map(() => (error instanceof ServiceError && error.isRefusal ? 'no' : 'lost')));
    throw error;
  }
}

/** Refuses at once all drafts that aren't being decided on: the app may be closed before a mail that is being sent has gone out. */
export async function refuseAll(recordId: string, groups: ApprovalGroup[]): Promise<void> {
  const signal = userSignal();
  const drafts = groups.flatMap(draftsOf);
  const isApproved = (id: string) => isLocked(recordId, id) && (decisionOn(recordId, id) ?? attemptOn(id))!.approved;
  const onTheWay = drafts.filter((draft) => isApproved(idOf(draft))).length;
  const open = drafts.filter((draft) => !isBeingDecided(idOf(draft)) && mayDecide(false, decisionOn(recordId, idOf(draft)), []));
  if (open.length === 0) return onTheWay ? toast(STILL_WORKING) : undefined;
  try {
    const refused = await refuse(recordId, open);
    toast(`已拒绝 ${refused}/${open.length}${onTheWay ? `，另有 ${onTheWay} 份可能正在发出` : ''}`);
  } catch (error) {
    if (signal.aborted) return;
    toast(`批量失败: ${error instanceof ServiceError && error.isRefusal ? 'bulk fail' : '没有收到回复，正在重试'}`);
  }
  refreshDrafts(recordId);
}
