import { listOf } from '../../net';

// Drafts: actions that the assistant has prepared, and that happen only once the user has approved them.

export type RiskLevel = 'L0' | 'L1' | 'L2';

/** A draft as the service lists it. */
export interface Approval {
  id: string;
  tool_name: string;
  risk?: RiskLevel;
  /** When it was drafted, in ms. Set by the page: a decision on one action makes its whole run newer. */
  drafted?: number;
  /** Arguments of the action, as the model wrote them. */
  args?: { [name: string]: unknown };
  preview?: {
    details?: {
      to?: string;
      with_who?: string;
      subject?: string;
      /** The drafted text. */
      preview?: string;
      name?: string;
      owner?: string;
    };
  };
}

/** The drafts of a run that wait for a decision. Older services name the id `approval_id`. */
export const approvalsOf = ({ pending_approvals }: { pending_approvals?: unknown[] }): Approval[] =>
  listOf(pending_approvals as (Approval & { approval_id?: string })[]).flatMap((approval) => {
    const id = approval.id || approval.approval_id;
    return id ? [{ ...approval, id }] : [];
  });

/** What a draft is about; each is empty where the action has none. `body` is sent exactly as it stands here. */
export interface Draft {
  to: string;
  subject: string;
  body: string;
  /** Of a project. */
  owner: string;
}

/** A value as text. Recipients may come as a list, each as a name with an address. */
function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (typeof value !== 'object') return String(value);
  if (Array.isArray(value)) return value.map(textOf).filter(Boolean).join('、');
  const parts = Object.entries(value).filter(([, part]) => textOf(part));
  if (parts.every(([, part]) => typeof part === 'string')) return parts.map(([, part]) => part).join(' ');
  return parts.map(([name, part]) => `${name}：${textOf(part)}`).join('，');
}

/** Marks that reverse the order of letters make an address read as another one. */
const DIRECTION_MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

/** A value as text without direction marks: its letters are shown in the order in which they are sent. */
export const legible = (value: unknown) => textOf(value).replace(DIRECTION_MARKS, '');

const firstText = (...values: unknown[]) => values.map(textOf).find((value) => value.trim()) ?? '';

const WITH_TEXT = ['draft_external_email', 'schedule_external_meeting', 'draft_im_message'];

/** Whether the action sends a text, which the user can edit first. */
export const hasOwnText = ({ tool_name = '' }: { tool_name?: string }) => WITH_TEXT.includes(tool_name);

/** Taken from the service's preview where there is one, else from the arguments. */
export function draftOf({ args, preview }: Approval): Draft {
  const shown = preview?.details ?? {};
  args ??= {};
  return {
    to: legible(firstText(shown.to, shown.with_who, args.to, args.with_who, args.recipient, args.person)),
    subject: legible(firstText(shown.subject, shown.name, args.subject, args.title, args.name)),
    body: firstText(shown.preview, args.body, args.content, args.text, args.message),
    owner: legible(firstText(shown.owner, args.owner)),
  };
}
