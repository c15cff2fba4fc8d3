import type { Approval } from './agent-run';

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
