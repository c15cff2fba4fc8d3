import { emit, on } from '../../core';
import { draftOf } from '../../core/drafts/draft';
import { afterRead, isOpen, type Decision, type Listed } from '../../core/drafts/decision';
import { decisionKey, decisionOn, decisionsOn } from '../../core/drafts/stored-decisions';
import { typed } from '../../core/ui/typed';
import { loadJson, newKey, saveJson } from '../../net';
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
  if (decision && !isOpen(decision)) typed.forget(editKey(id));
  else if (!decision && !isOpen(before) && before?.body !== undefined) typed.set(editKey(id), before.body);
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
  adoptEarlierEntries(recordId, runs);
  keepOwnTexts(recordId, runs);
  return decisionsOn(recordId).flatMap(({ id, decision: before }) => {
    const isOld = Math.abs(readAt - before.toldAt) > KEPT_MS;
    const now = isOld ? undefined : afterRead(before, listedIn(runs, id), readAt);
    if (now === before) return [];
    // Of a guessed outcome, only the user's own text is worth keeping.
    if (now?.isGuess && isOpen(before) && !typed.has(editKey(id))) now.body = undefined;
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

/** Converts the entries of earlier versions: drafts that were approved, and copies that the service still had to drop. */
function adoptEarlierEntries(recordId: string, runs: AgentRun[]): void {
  const sent = loadJson<{ recordId: string; deed: string; id: string }[]>('kx_sent_drafts') ?? [];
  const copies = loadJson<string[]>('kx_undropped_drafts') ?? [];
  const waiting = waitingIn(runs);
  const ofThis = sent.filter((one) => one.recordId === recordId);
  for (const { id, deed } of ofThis) {
    // A draft that still waits was perhaps stored before its approval had arrived.
    const state = waiting.some((draft) => idOf(draft) === id) ? 'unknown' : 'sent';
    storeDecision(recordId, id, { state, approved: true, deed, subject: '', key: '', toldAt: Date.now() });
  }
  const undropped = waiting.filter((draft) => copies.includes(idOf(draft)));
  for (const draft of undropped) storeDecision(recordId, idOf(draft), newDecision(draft, false, { state: 'unknown', isCopy: true }));
  if (ofThis.length) saveJson('kx_sent_drafts', sent.filter((one) => !ofThis.includes(one)));
  if (undropped.length) saveJson('kx_undropped_drafts', copies.filter((id) => !undropped.some((draft) => idOf(draft) === id)));
}

// Another window has decided on a draft, learnt an outcome, or sent the text that this one shows too.
addEventListener('storage', ({ key }) => key?.includes(': draft ') && emit('approvals-changed'));
on('sent-elsewhere', () => emit('approvals-changed'));
