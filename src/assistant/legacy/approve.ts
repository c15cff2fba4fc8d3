/*
 * Carries out decisions on drafts for callers that know only ids. The drafts are read again first,
 * so the ids are looked up in the reloaded groups.
 */
import { App, type Recording } from '../../core';
import { typed } from '../../core/ui/typed';
import { decideHere, groups, load } from '../confirm/approvals';
import { draftsOf, idOf } from '../confirm/groups';
import { editKey } from '../confirm/text';

export const renderConfirm = async (record?: Recording | null): Promise<void> => (record?.id ? load(record.id) : undefined);

export async function approve(runId: string, approvalId: string, approved: boolean, editedBody?: string): Promise<boolean> {
  if (!App.activeId) return false;
  await load(App.activeId, true);
  // The whole group is needed, since its other drafts go along as duplicates.
  const drafts = groups().map(draftsOf).find((all) => all.some(({ approval }) => approval.id === approvalId));
  const own = drafts?.find(({ run, approval }) => run.id === runId && approval.id === approvalId);
  if (!drafts || !own) return false;
  // The text must be in place before the decision. A blank edit counts as none, and earlier typing
  // is then dropped; a rejection leaves it alone.
  if (approved && editedBody?.trim()) typed.set(editKey(idOf(own)), editedBody);
  else if (approved) typed.forget(editKey(idOf(own)));
  return decideHere({ ...own, duplicates: drafts.filter((draft) => draft !== own) }, approved);
}
