import { listOf } from '../../net';

// What the assistant has prepared, and only its user can let go.

export type RiskLevel = 'L0' | 'L1' | 'L2';

/** An action that is prepared and happens only once the user has approved it. */
export interface Approval {
  id: string;
  tool_name: string;
  risk?: RiskLevel;
  /** How new it is, in terms of `updated_at` of runs. Set here: deciding on one action of a run makes the others no newer. */
  drafted?: number;
  /** What the action was called with, as the model wrote it. */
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

/** The actions of a run that wait; older services name them by `approval_id`. */
export const approvalsOf = ({ pending_approvals }: { pending_approvals?: unknown[] }): Approval[] =>
  listOf(pending_approvals as (Approval & { approval_id?: string })[]).flatMap((approval) => {
    const id = approval.id || approval.approval_id;
    return id ? [{ ...approval, id }] : [];
  });

/** What an action would send, to whom. Empty where the action has no such thing. The text stands as it is sent. */
export interface Draft {
  to: string;
  subject: string;
  body: string;
}

/** A value in words: several recipients come as a list, each perhaps as a name with an address. */
export function wordsOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (typeof value !== 'object') return String(value);
  if (Array.isArray(value)) return value.map(wordsOf).filter(Boolean).join('、');
  const parts = Object.entries(value).filter(([, part]) => wordsOf(part));
  if (parts.every(([, part]) => typeof part === 'string')) return parts.map(([, part]) => part).join(' ');
  return parts.map(([name, part]) => `${name}：${wordsOf(part)}`).join('，');
}

/** With a mark that turns the order of letters round, an address reads as another one. */
const DIRECTION_MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

/** Words as they are shown, letter after letter as they are sent. */
export const legible = (value: unknown) => wordsOf(value).replace(DIRECTION_MARKS, '');

const text = (...values: unknown[]) => values.map(wordsOf).find((value) => value.trim()) ?? '';

/** Whether the user can change the text before it goes out. */
export const hasOwnText = ({ tool_name = '' }: { tool_name?: string }) => ['draft_external_email', 'schedule_external_meeting', 'draft_im_message'].includes(tool_name);

/** The service's own preview tells best; actions without one are told by what they were called with. */
export function draftOf({ args, preview }: Approval): Draft {
  const shown = preview?.details ?? {};
  args ??= {};
  return {
    to: legible(text(shown.to, shown.with_who, args.to, args.with_who, args.recipient, args.person)),
    subject: legible(text(shown.subject, shown.name, args.subject, args.title, args.name)),
    body: text(shown.preview, args.body, args.content, args.text, args.message),
  };
}
