import type { Approval } from './agent-run';

/** What an action would send, to whom. Empty where the action has no such thing. */
export interface Draft {
  to: string;
  subject: string;
  body: string;
}

/** A value in words: several recipients come as a list, each perhaps as a name with an address. */
export function wordsOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  if (Array.isArray(value)) return value.map(wordsOf).filter(Boolean).join('、');
  const parts = Object.values(value);
  const isPlain = parts.length > 0 && parts.every((part) => typeof part === 'string');
  return isPlain ? parts.filter(Boolean).join(' ') : JSON.stringify(value);
}

const text = (...values: unknown[]) => values.map(wordsOf).find((value) => value.trim()) ?? '';

/** Whether the user can change the text before it goes out. */
export const hasOwnText = ({ tool_name = '' }: { tool_name?: string }) => ['draft_external_email', 'schedule_external_meeting', 'draft_im_message'].includes(tool_name);

/** The service's own preview tells best; actions without one are told by what they were called with. */
export function draftOf({ args, preview }: Approval): Draft {
  const shown = preview?.details ?? {};
  args ??= {};
  return {
    to: text(shown.to, shown.with_who, args.to, args.with_who, args.recipient, args.person),
    subject: text(shown.subject, shown.name, args.subject, args.title, args.name),
    body: text(shown.preview, args.body, args.content, args.text, args.message),
  };
}
