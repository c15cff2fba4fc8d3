import { draftOf, type Approval } from '../../core/drafts/draft';
import { draftId } from '../../core/drafts/stored-decisions';
import type { AgentRun } from '../runs/agent-run';
import { contradict } from './stated';

// Several roles may draft the same action: their drafts form a group, which is shown and carried out once.

export interface PendingDraft {
  run: AgentRun;
  approval: Approval;
}

export const idOf = ({ run, approval }: PendingDraft) => draftId(run.id, approval.id);

export const waitingIn = (runs: AgentRun[]): PendingDraft[] =>
  runs.flatMap((run) => (run.pending_approvals ?? []).map((approval) => ({ run, approval })));

export interface ApprovalGroup extends PendingDraft {
  /** The other drafts of the same action. */
  duplicates: PendingDraft[];
}

export const draftsOf = (group: ApprovalGroup): PendingDraft[] => [group, ...group.duplicates];

/**
 * Normalises a subject: case, width, spaces, signs, a leading 关于 and 的 make no difference. A sign between digits does:
 * 1.5 万 isn't 15 万.
 */
const plain = (value: unknown) =>
  String(value ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/(\d),(?=\d{3})/g, '$1')
    .replace(/(\d)[^\d\p{L}]+(?=\d)/gu, '$1x')
    .replace(/[\s\p{P}\p{S}]+/gu, '')
    .replace(/^关于/, '')
    .replaceAll('的', '');

const COURTESY = /请|麻烦|您好|你好|谢谢|一下/g;

/** The subject of an action, or else its text without courtesies. */
const matterOf = (subject: string, body: string) => plain(subject) || plain(body.replace(COURTESY, ''));

/** Identifies an action by its kind, matter and recipient. Drafts with the same deed are taken for one action. */
export function deedOf(draft: PendingDraft): string {
  const { approval } = draft;
  const { to, subject, body } = draftOf(approval);
  const named = (kind: string, matter: string, whom = '') => (matter ? [kind, matter, plain(whom)].join('|') : idOf(draft));
  switch (approval.tool_name) {
    case 'draft_external_email': return named('email', matterOf(subject, body), to);
    case 'schedule_external_meeting': return named('meeting', matterOf(subject, body));
    case 'draft_im_message': return named('im', matterOf('', body), to);
    case 'create_project': return named('project', plain(subject));
    default: return idOf(draft);
  }
}

/** All content of a draft. Two drafts of one run that differ in it are two actions. */
export const contentOf = ({ args, preview }: Approval) => JSON.stringify([args, preview?.details]);

const addressesIn = ({ approval }: PendingDraft): string[] => contentOf(approval).toLowerCase().match(/[\w.+-]+@[\w.-]+\w/g) ?? [];

/** Whether two drafts with the same deed are two actions. Roles may shorten a name; people with the same name differ in address. */
function areDifferent(one: PendingDraft, other: PendingDraft): boolean {
  if (one.run === other.run) return contentOf(one.approval) !== contentOf(other.approval);
  if (contradict(contentOf(one.approval), contentOf(other.approval))) return true;
  const [addresses, others] = [addressesIn(one), addressesIn(other)];
  if (addresses.length && others.length && !addresses.some((address) => others.includes(address))) return true;
  const [who, whoElse] = [one, other].map(({ approval }) => plain(draftOf(approval).to)) as [string, string];
  return !who.includes(whoElse) && !whoElse.includes(who);
}

const highest = (drafts: PendingDraft[], rank: (draft: PendingDraft) => number) =>
  drafts.reduce((first, other) => (rank(other) > rank(first) ? other : first));

export const draftedAt = ({ run, approval }: PendingDraft) => approval.drafted ?? run.updated_at ?? 0;

export const newestOf = (drafts: PendingDraft[]) => highest(drafts, draftedAt);

/** The drafts of each action. Comparing dozens of mails is slow: call this once per answer of the service. */
export function actionsIn(runs: AgentRun[]): PendingDraft[][] {
  const byKey = new Map<string, PendingDraft[]>();
  for (const draft of waitingIn(runs)) {
    let key = deedOf(draft);
    while (byKey.get(key)?.some((other) => areDifferent(other, draft))) key += '|next';
    byKey.set(key, [...(byKey.get(key) ?? []), draft]);
  }
  return [...byKey.values()];
}

/** One group per action, the important ones first, led by its newest draft, or by one that the user has `chosen` to work on. */
export function groupApprovals(actions: PendingDraft[][], chosen: (id: string) => boolean): ApprovalGroup[] {
  const groups = actions.map((drafts): ApprovalGroup => {
    const best = highest(drafts, (draft) => (chosen(idOf(draft)) ? Infinity : draftedAt(draft)));
    return { ...best, duplicates: drafts.filter((draft) => draft !== best) };
  });
  const isImportant = ({ approval }: ApprovalGroup) => approval.risk === 'L2';
  return [...groups.filter(isImportant), ...groups.filter((group) => !isImportant(group))];
}
