import { own } from '../../net/own';
import { awaitsApproval, type RunProgress } from '../answers/progress';
import { isOutcomeOpen, type Decision } from './decision';
import { approvalsOf } from './draft';

// The user's decisions on the drafts of a recording, one stored entry per draft. Only `assistant/confirm` writes them.

const KIND = 'draft ';

export const decisionKey = (recordId: string, id = '') => `${KIND}${recordId}\n${id}`;

export const decisionOn = (recordId: string, id: string): Decision | undefined => own.get(decisionKey(recordId, id));

/** The decisions on the drafts of a recording, or on all drafts. */
export const decisionsOn = (recordId?: string): { id: string; decision: Decision }[] =>
  own.names(recordId === undefined ? KIND : decisionKey(recordId)).flatMap((name) => {
    const decision = own.get<Decision>(name);
    return decision ? { id: name.slice(name.indexOf('\n') + 1), decision } : [];
  });

/** Unique among all runs; the ids of approvals are not. */
export const draftId = (runId: string, approvalId: string) => `${runId} ${approvalId}`;

/** Whether a draft waits for a decision, or for the outcome of one. The service may still list drafts that are decided, or copies. */
export function isOffered(recordId: string, id: string): boolean {
  const decision = decisionOn(recordId, id);
  return !decision || (isOutcomeOpen(decision) && !decision.isCopy);
}

/** Whether a run has prepared a draft that the user has not decided on. */
export function awaitsDecision(run: RunProgress): boolean {
  const { id = '', record_id = '', pending_approvals } = run.snapshot ?? {};
  const drafts = approvalsOf({ pending_approvals });
  return awaitsApproval(run) && (drafts.length === 0 || drafts.some((draft) => isOffered(record_id, draftId(id, draft.id))));
}
