// Removes personal data and credentials from telemetry before it is stored.

// No lookbehind, which Safari before 16.4 can't parse: patterns match the character before and put it back.
const RULES: readonly [pattern: RegExp, replacement: string][] = [
  [/(^|\D)1[3-9]\d{9}(?!\d)/g, '$1[phone]'],
  [/\+\d{6,14}/g, '[phone]'],
  [/[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '[email]'],
  [/(^|\D)\d{17}[\dXx](?!\d)/g, '$1[idcard]'],
  [/(^|\D)\d{13,19}(?!\d)/g, '$1[card]'],
  [/file:\/\/[^\s"']*/gi, '[file]'],
  [/[A-Z]:\\(?:[^\s"'\\]+\\)+[^\s"'\\]+/g, '[winpath]'],
  // Audio and socket addresses carry the session's token in their query. They may have no origin.
  [/((?:(?:https?|wss?):\/\/|\/api\/)[^\s"'?]*)\?[^\s"']*(?:token|sig|sign|auth|key|secret|access)[^\s"']*/gi, '$1?[redacted]'],
];

export function redactText(text: string): string {
  return RULES.reduce((clean, [pattern, replacement]) => clean.replace(pattern, replacement), text);
}

const DROPPED = /^(phone|mobile|email|password|token|secret|authorization|sessionid|cookie|idcard)$/i;
const MAX_DEPTH = 4;
const MAX_ITEMS = 50;

/** A redacted copy of any value. */
export function redactDeep(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[deep]';
  if (typeof value === 'string') return redactText(value);
  if (typeof value === 'number' || typeof value === 'boolean' || value === null) return value;
  if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => redactDeep(item, depth + 1));
  if (typeof value !== 'object') return undefined;
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, DROPPED.test(name) ? '[dropped]' : redactDeep(item, depth + 1)]),
  );
}
