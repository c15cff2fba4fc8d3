import { emit, latest, on, parseTime, type Recording } from '../../core';
import { hasOwnText } from '../../core/drafts/draft';
import { isOpen, type Word } from '../../core/drafts/word';
import { wordsOn } from '../../core/drafts/words';
import { typed } from '../../core/ui/typed';
import { API, listOf, read, whenUserLeaves } from '../../net';
import { isAtWork, type AgentRun } from '../runs/agent-run';
import { reasonOf } from '../runs/reason';
import { decide, isFixed, offered, readRuns } from './decide';
import { actionsIn, deedOf, idOf, type ApprovalGroup, type Waiting } from './groups';
import { isSeenTo, say, setTap } from './taps';
import { editOf } from './text';
import { keepWord } from './words';

// What waits for the user's word in one recording, as it is on screen.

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

const nothing: Shown = { recordId: '', state: 'loading', runs: [], actions: [], refused: [] };

export let shown = nothing;
const loading = latest();

function set(change: Partial<Shown>): void {
  shown = { ...shown, ...change };
  emit('approvals-changed');
}

export const groups = (): ApprovalGroup[] => offered(shown.recordId, shown.actions);

/** Nobody waits longer for a run that may have died. */
const MOST_WORK_MS = 5 * 60_000;

/** Nothing waits yet, but the assistant is still drafting: in the chat, or since before the page was killed. */
export function isStillDrafting(): boolean {
  const isRecent = ({ created_at }: AgentRun) => Math.abs(Date.now() - (parseTime(created_at)?.getTime() ?? 0)) < MOST_WORK_MS;
  return shown.runs.some((run) => isAtWork(run) && isRecent(run)) && groups().length === 0;
}

const words = () => wordsOn(shown.recordId);

/** Something is on its way that nobody has heard of since. */
export const isFindingOut = (): boolean => words().some(({ word }) => isOpen(word) && !word.isCopy);

const mayBeOut = (word: Word) => word.approved && word.state !== 'gone';

/** Whether something of the recording on screen has gone out: drafted once more, it would go out twice. */
export const hasSent = (): boolean =>
  words().some(({ word }) => mayBeOut(word))
  || shown.runs.some(({ artifacts }) => listOf(artifacts).some((one) => one.sent && hasOwnText(one)));

/** A role that was slower than the others may draft once more what the user has let go: nobody is to take that for the first one. */
export const isSentAsAnother = (draft: Waiting): boolean =>
  words().some(({ id, word }) => mayBeOut(word) && word.deed === deedOf(draft) && id !== idOf(draft));

/** Drafts that can't go out any more, and may not have done so, with what their user had written. */
export const gone = () => words().filter(({ word }) => !isOpen(word) && word.body);
export function putAway(id: string, word: Word): void {
  keepWord(shown.recordId, id, word.state === 'gone' ? undefined : { ...word, body: undefined });
  emit('approvals-changed');
}

/** Reads what waits for a recording. `keepOld`: what is on screen is good enough when that fails. */
export async function load(recordId: string, keepOld = false): Promise<void> {
  const isNewest = loading.begin();
  if (shown.recordId !== recordId) set({ ...nothing, recordId });
  else if (shown.state === 'failed') set({ state: 'loading' });
  try {
    const runs = await readRuns(recordId, { retries: 2 });
    if (!isNewest()) return;
    set({ state: 'ready', runs, actions: actionsIn(runs) });
    if (groups().length === 0) await readRefused(recordId, isNewest);
  } catch (error) {
    if (isNewest() && !(keepOld && shown.state === 'ready')) set({ state: 'failed', problem: reasonOf(error, '请稍后再试') });
  }
}

// Decided here, or drafted in the chat while somebody waits for it on this screen.
on('drafts-changed', () => void (shown.recordId && load(shown.recordId, true)));

async function readRefused(recordId: string, isNewest: () => boolean): Promise<void> {
  const record = await read<Recording>(API.record(recordId), { retries: 2 }).catch(() => undefined);
  const refused = Object.values(record?.metadata?.action_ledger ?? {}).filter(({ status }) => status === 'rejected');
  if (isNewest()) set({ refused });
}

export function editText(draft: Waiting, text: string): void {
  typed.set(editOf(idOf(draft)), text);
  if (!isSeenTo(idOf(draft))) setTap(idOf(draft));
}

/** Gives up what the user has written: the assistant's latest text stands there again. */
export function dropEdit(draft: Waiting): void {
  if (isFixed(shown.recordId, idOf(draft))) return;
  typed.forget(editOf(idOf(draft)));
  setTap(idOf(draft));
}

/** The user's word on an action that is on screen; true once it is done. */
export async function decideHere(group: ApprovalGroup, approved: boolean): Promise<boolean> {
  const { recordId } = shown;
  const word = await decide(recordId, group, approved);
  if (!word) return false;
  const said = word.state === 'refused' ? '已撤回' : `已确认 ✓${word.hasMade ? ' 已生成内容' : ''}`;
  say(recordId, word.subject, said);
  return true;
}

whenUserLeaves(() => {
  loading.begin();
  set(nothing);
});
