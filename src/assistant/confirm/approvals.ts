import { activeView, App, emit, latest, on, parseTime, recordings, toast, type Recording } from '../../core';
import { typed } from '../../core/typed';
import { unanswered } from '../../core/unanswered';
import { API, listOf, read, send, ServiceError, whenUserLeaves } from '../../net';
import { withLock } from '../../net/lock';
import { keepFromRenewal } from '../../net/unrepeatable';
import { approvalsOf, isAtWork, type AgentRun } from '../runs/agent-run';
import { draftOf, hasOwnText } from '../runs/draft';
import { reasonOf } from '../runs/reason';
import { withAges } from './ages';
import { givenUp } from './given-up';
import { actionsIn, deedOf, draftsOf, groupApprovals, idOf, wordingOf, type ApprovalGroup, type Waiting } from './groups';
import { letGo } from './let-go';
import { editOf, outgoing } from './text';

// The user's word on what the assistant wants to send. Each action is decided once and goes out with the text that was
// on screen; what became of a decision whose answer was lost is found out before it is sent again.

declare module '../../core/events' {
  interface AppEvents {
    'approvals-changed': void;
  }
}

declare module '../../core/app' {
  interface AppState {
    /** Why `_approve` failed last, in words for the user. */
    _lastApproveError?: string;
  }
}

/** The recording whose actions are on screen. */
interface Shown {
  recordId: string;
  state: 'loading' | 'failed' | 'ready';
  runs: AgentRun[];
  /** What waits in them, as `actionsIn` gives it. */
  actions: Waiting[][];
  /** Why they couldn't be read. */
  problem?: string;
  /** Actions that the user has refused before; the assistant doesn't draft them again by itself. */
  refused: { label?: string }[];
}

/** A decision that is on its way, or that didn't get there. */
export interface Decision {
  approved: boolean;
  isBusy?: boolean;
  problem?: string;
  /** It may have been carried out: the text can't be changed any more until that is known. */
  isUnsure?: boolean;
}

const nothing: Shown = { recordId: '', state: 'loading', runs: [], actions: [], refused: [] };

export let shown = nothing;
export const decisions = new Map<string, Decision>();
// Whoever has gone on has yet to hear how it went.
keepFromRenewal(() => [...decisions.values()].some(({ isBusy }) => isBusy));
/** Decided here: an older answer that still lists them brings none back. */
const settled = new Set<string>();
const loading = latest();

function set(change: Partial<Shown>): void {
  shown = { ...shown, ...change };
  emit('approvals-changed');
}

function decision(id: string, state?: Decision): void {
  if (state) decisions.set(id, state);
  else decisions.delete(id);
  emit('approvals-changed');
}

/** The user has signed out since this decision went on its way: the next one hears nothing of it. */
const hasLeft = (id: string) => !decisions.has(id);

export const groups = (): ApprovalGroup[] => groupsOf(shown.actions);

function groupsOf(actions: Waiting[][]): ApprovalGroup[] {
  const over = new Set([...settled, ...givenUp.ids]);
  const open = actions.map((drafts) => drafts.filter((draft) => !over.has(idOf(draft)))).filter(({ length }) => length > 0);
  return groupApprovals(open, (id) => typed.has(editOf(id)) || decisions.has(id));
}

/** Nobody waits longer for a run that may have died. */
const MOST_WORK_MS = 5 * 60_000;

/** Nothing waits yet, but the assistant is still drafting: in the chat, or since before the page was killed. */
export function isStillDrafting(): boolean {
  const isRecent = ({ created_at }: AgentRun) => Math.abs(Date.now() - (parseTime(created_at)?.getTime() ?? 0)) < MOST_WORK_MS;
  return shown.runs.some((run) => isAtWork(run) && isRecent(run)) && groups().length === 0;
}

/** Whether something of the recording on screen has gone out: drafted once more, it would go out twice. */
export const hasSent = (): boolean =>
  letGo.isAny(shown.recordId) || shown.runs.some(({ artifacts }) => listOf(artifacts).some((one) => one.sent && hasOwnText(one)));

const withApprovals = (runs: AgentRun[] | undefined) =>
  listOf(runs).map((run) => ({ ...run, pending_approvals: approvalsOf(run) }));

const waitingIn = (runs: AgentRun[]): Waiting[] => runs.flatMap((run) => (run.pending_approvals ?? []).map((approval) => ({ run, approval })));

/** Reads what waits for a recording. `keepOld`: what is on screen is good enough when that fails. */
export async function load(recordId: string, keepOld = false): Promise<void> {
  const isNewest = loading.begin();
  if (shown.recordId !== recordId) set({ ...nothing, recordId });
  else if (shown.state === 'failed') set({ state: 'loading' });
  try {
    const answer = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { retries: 2 });
    if (!isNewest()) return;
    const runs = withAges(recordId, withApprovals(answer.runs));
    tellLateOnes(runs);
    const { ids } = givenUp;
    void dropDuplicates(waitingIn(runs).filter((draft) => ids.includes(idOf(draft))));
    for (const [id, { isBusy }] of decisions) if (!isBusy) decisions.delete(id);
    set({ state: 'ready', runs, actions: actionsIn(runs) });
    if (groups().length === 0) await readRefused(recordId, isNewest);
  } catch (error) {
    if (isNewest() && !(keepOld && shown.state === 'ready')) set({ state: 'failed', problem: reasonOf(error, '请稍后再试') });
  }
}

/**
 * Undefined when its run was broken off, or has gone with its recording, say: that doesn't tell that the action was
 * carried out.
 */
function waitsIn(runs: AgentRun[], { run, approval }: Waiting): boolean | undefined {
  const now = runs.find(({ id }) => id === run.id);
  const waits = now?.pending_approvals?.some(({ id }) => id === approval.id);
  return waits || (now?.status !== 'aborted' && now?.status !== 'error') ? waits : undefined;
}

/** What was called failed, because its answer was lost, may have been carried out after all. */
function tellLateOnes(runs: AgentRun[]): void {
  for (const draft of waitingIn(shown.runs)) {
    const id = idOf(draft);
    const isLate = waitsIn(runs, draft) === false && !decisions.get(id)?.isBusy && unanswered.of(id).length > 0;
    if (isLate) done(shown.recordId, [id], nameOf(draft) + ALREADY_DONE);
  }
}

// Decided here, or drafted in the chat while somebody waits for it on this screen.
on('drafts-changed', () => void (shown.recordId && load(shown.recordId, true)));

async function readRefused(recordId: string, isNewest: () => boolean): Promise<void> {
  const record = await read<Recording>(API.record(recordId), { retries: 2 }).catch(() => undefined);
  const refused = Object.values(record?.metadata?.action_ledger ?? {}).filter(({ status }) => status === 'rejected');
  if (isNewest()) set({ refused });
}

/** The text is on its way, or may have gone out. */
export function isFixed(id: string): boolean {
  const { isBusy = false, isUnsure = false } = decisions.get(id) ?? {};
  return isBusy || isUnsure;
}

export function editText(draft: Waiting, text: string): void {
  const id = idOf(draft);
  typed.set(editOf(id), text);
  if (decisions.get(id)?.problem) decisions.delete(id);
  emit('approvals-changed');
}

/** Gives up what the user has written: the assistant's latest text stands there again. */
export function dropEdit(draft: Waiting): void {
  const id = idOf(draft);
  if (isFixed(id)) return;
  typed.forget(editOf(id));
  decision(id);
}

/** Carries out the user's word; true when it is known to have been. */
export async function decide(group: ApprovalGroup, approved: boolean): Promise<boolean> {
  const { recordId } = shown;
  const id = idOf(group);
  const before = decisions.get(id);
  if (before?.isBusy || settled.has(id)) return false;
  const { problem, ...text } = approved ? outgoing(group) : {};
  if (problem) {
    App._lastApproveError = problem;
    decision(id, { approved, problem });
    return false;
  }
  decision(id, { approved, isBusy: true, isUnsure: before?.isUnsure });
  return inTurn(deedOf(group), async () => {
    const isDone = await inTurn(recordId, () => carryOut(recordId, group, approved, text));
    return isDone ?? findOut(recordId, group, approved);
  });
}

/** Open tabs take turns: the second one finds the action decided, and doesn't call a text sent that never went out. */
const inTurn = <Result>(name: string, step: () => Promise<Result>) => withLock(`kx-approvals-${name}`, step);

const STILL_AT_IT = '上一次操作可能还在处理，请一分钟后再试';

/** A draft that the user has let go: refused now, it could go out all the same. */
const mayGoOut = (draft: Waiting) => unanswered.isAtAnother(idOf(draft), JSON.stringify({ approved: false }));

/** Undefined when the answer was lost: the service may be at it. */
async function carryOut(recordId: string, group: ApprovalGroup, approved: boolean, text: { edited_body?: string }): Promise<boolean | undefined> {
  const id = idOf(group);
  const word = { approved, ...text };
  let isSent = false;
  try {
    // Another tab or device, or a try whose answer was lost, may have let it go.
    const drafts = await readDrafts(recordId, group);
    if (hasLeft(id)) return false;
    if (!drafts) return decided(recordId, group, ALREADY_DONE);
    if (approved && asRead(drafts) !== asRead(draftsOf(group))) return showAnew(recordId, id);
    // The first word's mail may still be going out: with another text, or as another draft, it would go out twice.
    const isAtAnother = (draft: Waiting) => unanswered.isAtAnother(idOf(draft), draft === group ? JSON.stringify(word) : '');
    if (draftsOf(group).some(isAtAnother)) return failed(recordId, group, { approved }, STILL_AT_IT);
    await dropDuplicates(group.duplicates);
    if (hasLeft(id)) return false;
    isSent = true;
    if (approved && hasOwnText(group.approval)) letGo.add(recordId, group);
    const { commit } = await tell(group, word);
    if (hasLeft(id)) return false;
    return carriedOut(recordId, group, approved, commit?.sent_artifact ? ' 已生成内容' : '');
  } catch (error) {
    const isRefused = error instanceof ServiceError && error.isRefusal;
    if (isSent && !isRefused) return undefined;
    if (isSent) {
      unanswered.forget(id);
      letGo.remove(group);
    }
    const hasExpired = isRefused && (error.status === 404 || error.status === 410);
    const isDecided = isSent && !hasExpired && (await readDrafts(recordId, group).then((drafts) => !drafts, () => false));
    if (hasLeft(id)) return false;
    return isDecided ? decided(recordId, group, ALREADY_DONE) : failed(recordId, group, { approved, isUnsure: !isSent && decisions.get(id)?.isUnsure }, reasonOf(error));
  }
}

/** The same word again, also of a page that was opened since, is known as such: the mail may still be going out. */
function tell(draft: Waiting, word: { approved: boolean; edited_body?: string }): Promise<{ commit?: { sent_artifact?: unknown } }> {
  const key = unanswered.tell(idOf(draft), JSON.stringify(word));
  return send('POST', API.agentApprove(draft.run.id), { approval_id: draft.approval.id, ...word }, { key });
}

/** A mail may take the service some seconds. */
const MOST_LOOKS = 5;
const LOOK_AGAIN_MS = 1000;

/** What became of a decision whose answer was lost. Until that is known its text stays as it was sent, and isn't sent again. */
async function findOut(recordId: string, group: ApprovalGroup, approved: boolean): Promise<boolean> {
  const id = idOf(group);
  let waits: boolean | undefined;
  for (let looks = 0; looks < MOST_LOOKS && waits !== false; looks++) {
    if (looks) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    waits = await readDrafts(recordId, group, LOOK_AGAIN_MS * 3).then(Boolean, () => undefined);
    if (hasLeft(id)) return false;
  }
  if (waits !== false) return failed(recordId, group, { approved, isUnsure: waits === undefined }, '网络异常');
  return carriedOut(recordId, group, approved);
}

function carriedOut(recordId: string, group: ApprovalGroup, approved: boolean, made = ''): true {
  if (!approved) letGo.remove(group);
  return decided(recordId, group, approved ? `已确认 ✓${made}` : '已撤回');
}

function failed(recordId: string, group: ApprovalGroup, state: Decision, reason: string): false {
  App._lastApproveError = reason;
  const problem = `操作失败：${reason}。`;
  decision(idOf(group), { ...state, problem });
  // Whoever has gone on must not believe that it is done.
  if (activeView() !== 'confirm' || shown.recordId !== recordId) toast(nameOf(group) + problem);
  return false;
}

/** The assistant has written the draft anew, or another one, since it was last read here: nothing goes out that the user hasn't seen. */
function showAnew(recordId: string, id: string): false {
  App._lastApproveError = '草稿刚有更新，请看过后再确认';
  decision(id);
  toast(App._lastApproveError);
  if (shown.recordId === recordId) void load(recordId, true);
  return false;
}

const ALREADY_DONE = '这条已经处理过了';

/** All drafts of an action as they are now; undefined once this one is decided. */
async function readDrafts(recordId: string, draft: Waiting, timeoutMs?: number): Promise<Waiting[] | undefined> {
  const answer = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { anew: true, timeoutMs });
  const runs = withApprovals(answer.runs);
  if (waitsIn(runs, draft) === undefined) throw new ServiceError('该草稿已处理或已过期', 404, 'GONE');
  return groupsOf(actionsIn(runs)).map(draftsOf).find((drafts) => drafts.some((one) => idOf(one) === idOf(draft)));
}

/** Differs once a draft has come, gone, or been written anew. */
const asRead = (drafts: Waiting[]) => drafts.map((draft) => idOf(draft) + wordingOf(draft.approval)).sort().join();

/** Only one draft of an action may go out: the others are never offered again. The service is told until it has heard. */
async function dropDuplicates(duplicates: Waiting[]): Promise<void> {
  if (duplicates.length === 0) return;
  const ids = duplicates.map(idOf);
  for (const id of ids) settled.add(id);
  givenUp.add(ids);
  try {
    const { results = [] } = await send<{ results?: { ok?: boolean }[] }>('POST', API.agentBulk, { items: duplicates.map((one) => itemOf(one, false)), reason: 'dedup' });
    givenUp.remove(ids.filter((_, index) => results[index]?.ok !== false));
  } catch {
    // They are dropped when they are read again.
  }
}

const itemOf = ({ run, approval }: Waiting, approved: boolean) => ({ run_id: run.id, approval_id: approval.id, approved });

const nameOf = ({ approval }: Waiting) => `「${draftOf(approval).subject || '待确认'}」`;

/** Whoever has gone on to another recording's actions must not think that one of those went out. */
const decided = (recordId: string, group: ApprovalGroup, said: string): true =>
  done(recordId, [idOf(group)], shown.recordId === recordId ? said : nameOf(group) + said);

function done(recordId: string, ids: string[], said: string): true {
  for (const id of ids) {
    settled.add(id);
    decisions.delete(id);
    unanswered.forget(id);
  }
  typed.forget(...ids.map(editOf));
  toast(said);
  emit('approvals-changed');
  emit('drafts-changed');
  // The recording's own screen asks anew what still waits.
  void recordings.refresh(recordId);
  return true;
}

/** Refuses a draft that isn't on its card. Gives what the user is told. */
export const refuseOne = (recordId: string, draft: Waiting): Promise<string> =>
  inTurn(recordId, async () => {
    if (mayGoOut(draft)) return STILL_AT_IT;
    try {
      await tell(draft, { approved: false });
    } catch (error) {
      if (error instanceof ServiceError && error.isRefusal) unanswered.forget(idOf(draft));
      return '操作失败，请重试';
    }
    unanswered.forget(idOf(draft));
    typed.forget(editOf(idOf(draft)));
    return '已拒绝该草稿';
  });

/** Refuses those that aren't decided, nor being decided, already. */
export async function refuseAll(asked: ApprovalGroup[]): Promise<void> {
  const { recordId } = shown;
  await inTurn(recordId, () => refuseThose(recordId, asked));
}

async function refuseThose(recordId: string, asked: ApprovalGroup[]): Promise<void> {
  const undecided = asked.filter((group) => !settled.has(idOf(group)) && !decisions.get(idOf(group))?.isBusy);
  const open = undecided.filter((group) => !draftsOf(group).some(mayGoOut));
  const kept = undecided.length - open.length;
  const all = open.flatMap(draftsOf);
  if (all.length === 0) return kept ? toast(STILL_AT_IT) : undefined;
  for (const group of open) decision(idOf(group), { approved: false, isBusy: true });
  try {
    const { results = [] } = await send<{ results?: { ok?: boolean }[] }>('POST', API.agentBulk, { items: all.map((one) => itemOf(one, false)) });
    if (hasLeft(idOf(open[0]!))) return;
    for (const group of open) decision(idOf(group));
    const refused = all.filter((_, index) => results[index]?.ok);
    refused.forEach(letGo.remove);
    done(recordId, refused.map(idOf), `已拒绝 ${refused.length}/${results.length}${kept ? `，另有 ${kept} 份可能正在发出` : ''}`);
  } catch (error) {
    if (hasLeft(idOf(open[0]!))) return;
    for (const group of open) decision(idOf(group));
    toast(`批量失败: ${error instanceof ServiceError && error.isRefusal ? 'bulk fail' : reasonOf(error)}`);
    if (shown.recordId === recordId) void load(recordId, true);
  }
}

whenUserLeaves(() => {
  loading.begin();
  for (const kept of [decisions, settled]) kept.clear();
  set(nothing);
});
