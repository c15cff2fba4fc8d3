import type { Approval } from './agent-run';

/** What an action would send, to whom. Empty where the action has no such thing. */
export interface Draft {
  to: string;
  subject: string;
  body: string;
}

const text = (...values: unknown[]) => values.map((value) => (typeof value === 'string' ? value : '')).find((value) => value.trim()) ?? '';

/** The service's own preview tells best; actions without one are told by what they were called with. */
export function draftOf({ args, preview }: Approval): Draft {
  const shown = preview?.details ?? {};
  args ??= {};
  return {
    to: text(shown.to, shown.with_who, args.to, args.recipient, args.person),
    subject: text(shown.subject, shown.name, args.subject, args.title, args.name),
    body: text(shown.preview, args.body, args.content, args.text, args.message),
  };
}
