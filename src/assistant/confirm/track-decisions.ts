import { emit, on } from '../../core';
import { draftOf } from '../../core/drafts/draft';
import { afterRead, isOutcomeOpen, type Decision, type Listed } from '../../core/drafts/decision';
import { decisionKey, decisionOn, decisionsOn } from '../../core/drafts/stored-decisions';
import { typed } from '../../core/ui/typed';
import { newKey } from '../../net';
import { own } from '../../net/own';
import type { AgentRun } from '../runs/agent-run';
import { wasListed } from './ages';
import { deedOf, idOf, waitingIn, type PendingDraft } from './groups';
import { editKey } from './text';

// Stores the user's decisions on drafts and follows their outcomes. Decisions outlive the page and apply in every window.

declare module '../../core/events' {
  interface AppEvents {
    'approvals-changed': void;
  }
}

const KEPT_MS = 90 * 86_400_000;

/** A decision that a list of runs has changed. */
export interface Outcome {
  id: string;
  before: Decision;
  now?: Decision;
}

/** Without a decision, the draft waits again. False when the device's storage is full. */
export function storeDecision(recordId: string, id: string, decision?: Decision): boolean {
  const before = decisionOn(recordId, id);
  if (!own.set(decisionKey(recordId, id), decision)) return false;
  // The user's own text has been sent by now, or is kept in the decision until the draft waits again.
  if (decision && !isOutcomeOpen(decision)) typed.forget(editKey(id));
  else if (!decision && !isOutcomeOpen(before) && before?.body !== undefined) typed.set(editKey(id), before.body);
  return true;
}

export const newDecision = (draft: PendingDraft, approved: boolean, more: Partial<Decision> = {}): Decision => ({
  state: 'going',
  approved,
  deed: deedOf(draft),
  subject: draftOf(draft.approval).subject,
  key: newKey(),
  toldAt: Date.now(),
  ...more,
});

/** Updates the decisions of a recording from its runs, which were requested at `readAt`. */
export function updateDecisions(recordId: string, runs: AgentRun[], readAt: number): Outcome[] {
  keepOwnTexts(recordId, runs);
  return decisionsOn(recordId).flatMap(({ id, decision: before }) => {
    const isOld = Math.abs(readAt - before.toldAt) > KEPT_MS;
    const now = isOld ? undefined : afterRead(before, listedIn(runs, id), readAt);
    if (now === before) return [];
    // Of a guessed outcome, only the user's own text is worth keeping.
    if (now?.isGuess && isOutcomeOpen(before) && !typed.has(editKey(id))) now.body = undefined;
    storeDecision(recordId, id, now);
    if (isOld) typed.forget(editKey(id));
    return isOld || now?.state === before.state ? [] : { id, before, now };
  });
}

const runOf = (runs: AgentRun[], id: string) => runs.find((run) => id.startsWith(`${run.id} `));

function listedIn(runs: AgentRun[], id: string): Listed {
  if (waitingIn(runs).some((draft) => idOf(draft) === id)) return 'waits';
  const run = runOf(runs, id);
  return !run || run.status === 'aborted' || run.status === 'error' ? 'ended' : 'decided';
}

/** A draft may expire while the user edits it: the edited text stays, to be copied. */
function keepOwnTexts(recordId: string, runs: AgentRun[]): void {
  for (const id of typed.names(editKey('')).map((name) => name.slice(editKey('').length))) {
    const isOfRecording = runOf(runs, id) || wasListed(recordId, id);
    if (!isOfRecording || listedIn(runs, id) === 'waits' || decisionOn(recordId, id)) continue;
    const body = typed.text(editKey(id));
    storeDecision(recordId, id, { state: 'gone', approved: false, deed: '', subject: '', body, key: '', toldAt: Date.now() });
  }
  // A run that goes on may list none of its drafts for a while: an expired one may be back.
  for (const { id, decision: { state, approved, body } } of decisionsOn(recordId)) {
    if (state !== 'gone' || approved || body === undefined || listedIn(runs, id) !== 'waits') continue;
    storeDecision(recordId, id);
  }
}

// Another window has decided on a draft, learnt an outcome, or sent the text that this one shows too.
addEventListener('storage', ({ key }) => key?.includes(': draft ') && emit('approvals-changed'));
on('sent-elsewhere', () => emit('approvals-changed'));
