import { App, emit, recordings, toast } from '../../core';
import { approvalsOf, draftOf, hasOwnText } from '../../core/drafts/draft';
import { afterAnswer, isOpen, mayTell, type Answer, type Word } from '../../core/drafts/word';
import { isOffered, wordOn, wordsOn } from '../../core/drafts/words';
import { API, listOf, read, send, ServiceError, userSignal, type AskOptions } from '../../net';
import { withLock } from '../../net/lock';
import { beginWork } from '../../net/unrepeatable';
import type { AgentRun } from '../runs/agent-run';
import { reasonOf } from '../runs/reason';
import { withAges } from './ages';
import { shownOf } from './details';
import { actionsIn, deedOf, draftsOf, groupApprovals, idOf, waitingIn, type ApprovalGroup, type Waiting } from './groups';
import { fail, isSeenTo, say, setTap, tapOn } from './taps';
import { isWritten, outgoing } from './text';
import { keepWord, learn, newWord, type News } from './words';

// Only here is anything approved or refused. Each action goes out at most once, and as its user has read it: what became of
// a word whose answer was lost is found out before another one is taken.

/** The user's word on it is on its way, or may have been carried out: its text stands, and no other word is taken. */
export const isFixed = (recordId: string, id: string): boolean => isSeenTo(id) || isOpen(wordOn(recordId, id));

const AT_IT = '上一次操作可能还在处理，请一分钟后再试';
const HANDLED = '这条已经处理过了';
const GONE = '该草稿已处理或已过期';

export function offered(recordId: string, actions: Waiting[][]): ApprovalGroup[] {
  const open = actions.map((drafts) => drafts.filter((draft) => isOffered(recordId, idOf(draft)))).filter(({ length }) => length > 0);
  return groupApprovals(open, (id) => isWritten(id) || tapOn(id) !== undefined || wordOn(recordId, id) !== undefined);
}

/** The runs of a recording as they are now. They tell what became of the user's words; a refusal that didn't get there is told again. */
export async function readRuns(recordId: string, options?: AskOptions): Promise<AgentRun[]> {
  const readAt = Date.now();
  const answer = await read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { ...options, anew: true });
  const runs = withAges(recordId, listOf(answer.runs).map((run) => ({ ...run, pending_approvals: approvalsOf(run) })));
  for (const news of learn(recordId, runs, readAt)) tellNews(recordId, news);
  refuseAgain(recordId, waitingIn(runs));
  return runs;
}

function refuseAgain(recordId: string, drafts: Waiting[]): void {
  const lost = drafts.map((draft) => ({ draft, word: wordOn(recordId, idOf(draft)) })).filter(({ word }) => word && mayTell(false, word, []));
  for (const isCopy of [true, undefined] as const) {
    refuse(recordId, lost.filter(({ word }) => word!.isCopy === isCopy).map(({ draft }) => draft), isCopy).catch(() => undefined);
  }
}

function tellNews(recordId: string, { id, before, now }: News): void {
  // Whoever sees to it tells.
  if (before.isCopy || isSeenTo(id) || isOpen(now)) return;
  if (!now) return fail(recordId, id, before.subject, { approved: before.approved, problem: '操作失败：网络异常。', mayRetry: true });
  say(recordId, before.subject, now.state === 'gone' ? GONE : HANDLED, false);
  changed(recordId);
}

function changed(recordId: string): void {
  emit('drafts-changed');
  // The recording's own screen asks anew what still waits.
  void recordings.refresh(recordId);
}

/** Open windows take turns: the second one finds the action decided, and doesn't call a text sent that never went out. */
function inTurn<Result>(recordId: string, step: () => Promise<Result>): Promise<Result> {
  const signal = userSignal();
  return withLock(`kx-approvals-${recordId}`, () => {
    signal.throwIfAborted();
    return step();
  });
}

/** Told in passing: the card says it itself, or is there no more. */
class Notice extends Error {}

/** Carries out the user's word on an action. Gives it once that is done; otherwise the user has been told why it isn't. */
export async function decide(recordId: string, group: ApprovalGroup, approved: boolean): Promise<Word | undefined> {
  const id = idOf(group);
  const { subject } = draftOf(group.approval);
  if (isSeenTo(id)) return undefined;
  const { problem, ...text } = approved ? outgoing(group) : {};
  if (problem) {
    fail(recordId, id, subject, { approved, problem });
    return undefined;
  }
  const signal = userSignal();
  const end = beginWork();
  setTap(id, { approved });
  try {
    await inTurn(recordId, () => tell(recordId, group, approved, text));
    const word = await findOut(recordId, id);
    setTap(id);
    changed(recordId);
    return word;
  } catch (error) {
    if (signal.aborted) return undefined;
    if (!(error instanceof Notice)) {
      fail(recordId, id, subject, { approved, problem: `操作失败：${reasonOf(error)}。`, mayRetry: true });
      return undefined;
    }
    App._lastApproveError = error.message;
    setTap(id);
    say(recordId, subject, error.message);
    changed(recordId);
    return undefined;
  } finally {
    end();
  }
}

async function tell(recordId: string, group: ApprovalGroup, approved: boolean, text: { edited_body?: string }): Promise<void> {
  const id = idOf(group);
  const signal = userSignal();
  const runs = await readRuns(recordId);
  const word = wordOn(recordId, id);
  const others = wordsOn(recordId).filter((one) => one.id !== id && one.word.deed === deedOf(group));
  if (word && !isOpen(word)) throw new Notice(word.state === 'gone' ? (word.reason ?? GONE) : HANDLED);
  if (!mayTell(approved, word, others.map((one) => one.word))) throw new ServiceError(AT_IT, 409, 'AT_IT');
  const drafts = offered(recordId, actionsIn(runs)).map(draftsOf).find((all) => all.some((draft) => idOf(draft) === id));
  if (!drafts) throw new Notice(GONE);
  if (approved && asRead(drafts) !== asRead(draftsOf(group))) throw new Notice('草稿刚有更新，请看过后再确认');
  // Those that the service doesn't hear of now are told again.
  await refuse(recordId, group.duplicates.filter((copy) => mayTell(false, wordOn(recordId, idOf(copy)), [])), true).catch(() => undefined);
  signal.throwIfAborted();

  const body = text.edited_body ?? draftOf(group.approval).body;
  const told = newWord(group, approved, approved && hasOwnText(group.approval) ? { body } : {});
  if (!keepWord(recordId, id, told)) throw new ServiceError('手机存储空间不足', 0, 'FULL');
  const hear = (answer: Answer, more?: Partial<Word>) => {
    keepWord(recordId, id, afterAnswer({ ...told, ...more }, answer, wordOn(recordId, id)));
    emit('approvals-changed');
  };
  emit('approvals-changed');
  try {
    const request = { approval_id: group.approval.id, approved, ...text };
    const { commit } = await send<{ commit?: { sent_artifact?: unknown } }>('POST', API.agentApprove(group.run.id), request, { key: told.key });
    hear('yes', commit?.sent_artifact ? { hasMade: true } : {});
  } catch (error) {
    signal.throwIfAborted();
    const isRefused = error instanceof ServiceError && error.isRefusal;
    // What stands behind the service hasn't answered it in time, and may still be at it.
    if (!isRefused || error.status === 502 || error.status === 504) return hear('lost');
    if (error.status === 404 || error.status === 410) return hear('over', { reason: error.message });
    hear('no');
    const waits = await readRuns(recordId).then((now) => waitingIn(now).some((draft) => idOf(draft) === id), () => true);
    if (!waits) throw new Notice(reasonOf(error));
    if (error.status !== 409) throw error;
    // Somebody is at it, perhaps with this very word, which a browser may send twice.
    keepWord(recordId, id, { ...told, state: 'unknown' });
  }
}

/** Differs once a draft has come, gone, or reads otherwise. */
const asRead = (drafts: Waiting[]) => drafts.map((draft) => idOf(draft) + shownOf(draft.approval)).sort().join();

/** A mail may take the service some seconds; after a minute it is known not to have got there. */
const LOOKS_MS = [...Array<number>(5).fill(1000), ...Array<number>(7).fill(10_000)];

/** What became of a word, which is learnt from the runs when its answer was lost. */
async function findOut(recordId: string, id: string): Promise<Word> {
  const signal = userSignal();
  const word = () => wordOn(recordId, id);
  for (const pause of LOOKS_MS) {
    if (!isOpen(word())) break;
    await new Promise((resolve) => setTimeout(resolve, pause));
    signal.throwIfAborted();
    await readRuns(recordId, { timeoutMs: 3000 }).catch(() => undefined);
  }
  const now = word();
  if (now?.state === 'gone') throw new Notice(now.reason ?? GONE);
  if (isOpen(now)) throw new Notice('没有收到回复，请稍后再看');
  if (!now) throw new ServiceError('never got there', 0);
  if (now.isGuess) throw new Notice(HANDLED);
  return now;
}

/** Refuses drafts in one request; copies are given up for another draft of their action. Gives how many the service has refused. */
async function refuse(recordId: string, drafts: Waiting[], isCopy?: true): Promise<number> {
  if (drafts.length === 0) return 0;
  const signal = userSignal();
  // Nobody waits for copies to go: each read tells of them until the service has heard it, also when the page is killed.
  const state = isCopy ? 'unknown' : 'going';
  const told = drafts.map((draft) => ({ id: idOf(draft), word: newWord(draft, false, { isCopy, state }) }));
  for (const { id, word } of told) keepWord(recordId, id, word);
  emit('approvals-changed');
  const hear = (answers: Answer[]) => {
    told.forEach(({ id, word }, index) => keepWord(recordId, id, afterAnswer(word, answers[index]!, wordOn(recordId, id))));
    emit('approvals-changed');
    return answers.filter((answer) => answer === 'yes').length;
  };
  const items = drafts.map(({ run, approval }) => ({ run_id: run.id, approval_id: approval.id, approved: false }));
  try {
    const { results = [] } = await send<{ results?: { ok?: boolean }[] }>('POST', API.agentBulk, { items, ...(isCopy && { reason: 'dedup' }) });
    return hear(drafts.map((_, index) => (results[index]?.ok ?? isCopy ? 'yes' : 'no')));
  } catch (error) {
    signal.throwIfAborted();
    hear(drafts.map(() => (error instanceof ServiceError && error.isRefusal ? 'no' : 'lost')));
    throw error;
  }
}

/** Refuses all that aren't on their way out. */
export async function refuseAll(recordId: string, groups: ApprovalGroup[]): Promise<void> {
  const signal = userSignal();
  const drafts = groups.flatMap(draftsOf);
  const chosen = drafts.filter((draft) => !isSeenTo(idOf(draft)));
  // A mail that is just going out may keep them waiting for their turn.
  for (const draft of chosen) setTap(idOf(draft), { approved: false });
  await inTurn(recordId, async () => {
    for (const draft of chosen) setTap(idOf(draft));
    const open = chosen.filter((draft) => mayTell(false, wordOn(recordId, idOf(draft)), []));
    const onTheWay = drafts.filter((draft) => !open.includes(draft) && isFixed(recordId, idOf(draft))).length;
    if (open.length === 0) return onTheWay ? toast(AT_IT) : undefined;
    const refused = await refuse(recordId, open);
    toast(`已拒绝 ${refused}/${open.length}${onTheWay ? `，另有 ${onTheWay} 份可能正在发出` : ''}`);
  }).catch((error: unknown) => {
    if (!signal.aborted) toast(`批量失败: ${error instanceof ServiceError && error.isRefusal ? 'bulk fail' : '没有收到回复，正在重试'}`);
  });
  if (!signal.aborted) changed(recordId);
}
