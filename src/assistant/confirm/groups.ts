import { draftOf, type Approval } from '../../core/drafts/draft';
import { draftId } from '../../core/drafts/words';
import type { AgentRun } from '../runs/agent-run';
import { contradict } from './stated';

// Several roles may draft the same action. It is shown and carried out once.

export interface Waiting {
  run: AgentRun;
  approval: Approval;
}

export const idOf = ({ run, approval }: Waiting) => draftId(run.id, approval.id);

export const waitingIn = (runs: AgentRun[]): Waiting[] =>
  runs.flatMap((run) => (run.pending_approvals ?? []).map((approval) => ({ run, approval })));

export interface ApprovalGroup extends Waiting {
  /** The other drafts of the same action. */
  duplicates: Waiting[];
}

export const draftsOf = (group: ApprovalGroup): Waiting[] => [group, ...group.duplicates];

/**
 * Two subjects that differ in case, width, spaces, signs, a leading 关于 or a 的 name the same thing. Between digits a
 * sign counts: 1.5 万 isn't 15 万.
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

/** What an action is about: its subject, or else what it says, but for the courtesies. */
const matterOf = (subject: string, body: string) => plain(subject) || plain(body.replace(COURTESY, ''));

/** What is done to whom. */
export function deedOf(draft: Waiting): string {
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

/** Everything that an action says of itself: two that differ in anything are not the same action. */
export const wordingOf = ({ args, preview }: Approval) => JSON.stringify([args, preview?.details]);

const addressesIn = ({ approval }: Waiting): string[] => wordingOf(approval).toLowerCase().match(/[\w.+-]+@[\w.-]+\w/g) ?? [];

/** Roles name the same person more or less fully; two people may have one name, but not one address. */
function areApart(one: Waiting, other: Waiting): boolean {
  if (one.run === other.run) return wordingOf(one.approval) !== wordingOf(other.approval);
  if (contradict(wordingOf(one.approval), wordingOf(other.approval))) return true;
  const [addresses, others] = [addressesIn(one), addressesIn(other)];
  if (addresses.length && others.length && !addresses.some((address) => others.includes(address))) return true;
  const [who, whoElse] = [one, other].map(({ approval }) => plain(draftOf(approval).to)) as [string, string];
  return !who.includes(whoElse) && !whoElse.includes(who);
}

const highest = (drafts: Waiting[], rank: (draft: Waiting) => number) => drafts.reduce((first, other) => (rank(other) > rank(first) ? other : first));

const draftedAt = ({ run, approval }: Waiting) => approval.drafted ?? run.updated_at ?? 0;

export const newestOf = (drafts: Waiting[]) => highest(drafts, draftedAt);

/**
 * The drafts of each action. Whatever differs within one and the same run is two actions. To compare dozens of mails
 * takes long: it is done once for each answer of the service.
 */
export function actionsIn(runs: AgentRun[]): Waiting[][] {
  const byKey = new Map<string, Waiting[]>();
  for (const draft of waitingIn(runs)) {
    let key = deedOf(draft);
    while (byKey.get(key)?.some((other) => areApart(other, draft))) key += '|next';
    byKey.set(key, [...(byKey.get(key) ?? []), draft]);
  }
  return [...byKey.values()];
}

/**
 * One group for each action, the important ones first. The newest draft stands for its group, unless the user is
 * at work on another one: `chosen` tells.
 */
export function groupApprovals(actions: Waiting[][], chosen: (id: string) => boolean): ApprovalGroup[] {
  const groups = actions.map((drafts): ApprovalGroup => {
    const best = highest(drafts, (draft) => (chosen(idOf(draft)) ? Infinity : draftedAt(draft)));
    return { ...best, duplicates: drafts.filter((draft) => draft !== best) };
  });
  const isImportant = ({ approval }: ApprovalGroup) => approval.risk === 'L2';
  return [...groups.filter(isImportant), ...groups.filter((group) => !isImportant(group))];
}
