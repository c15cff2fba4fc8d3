import { own } from '../../net/own';
import { awaitsApproval, type RunProgress } from '../answers/progress';
import { approvalsOf } from './draft';
import { isOpen, type Word } from './word';

// The user's words on the drafts of a recording, one stored entry a draft. `assistant/confirm` alone writes them.

export const placeOf = (recordId: string, id = '') => `draft ${recordId}\n${id}`;

export const wordOn = (recordId: string, id: string): Word | undefined => own.get(placeOf(recordId, id));

export const wordsOn = (recordId: string): { id: string; word: Word }[] =>
  own.names(placeOf(recordId)).flatMap((name) => {
    const word = own.get<Word>(name);
    return word ? { id: name.slice(placeOf(recordId).length), word } : [];
  });

/** Ids of actions may repeat from run to run. */
export const draftId = (runId: string, approvalId: string) => `${runId} ${approvalId}`;

/** It waits, or is on its way. The service may still list one that is decided, or given up for another draft of the same. */
export function isOffered(recordId: string, id: string): boolean {
  const word = wordOn(recordId, id);
  return !word || (isOpen(word) && !word.isCopy);
}

/** A run has prepared something that its user has yet to decide on. */
export function awaitsWord(run: RunProgress): boolean {
  const { id = '', record_id = '', pending_approvals } = run.snapshot ?? {};
  const drafts = approvalsOf({ pending_approvals });
  return awaitsApproval(run) && (drafts.length === 0 || drafts.some((draft) => isOffered(record_id, draftId(id, draft.id))));
}
