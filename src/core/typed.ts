import { loadJson, saveItem, whenUserLeaves } from '../net';

// What the user has written and not yet handed over. It outlasts a failure, a list that is read again, and the page.

const KEY = 'kx_mem_typed_v1';

interface Texts {
  [key: string]: string | undefined;
}

const stored = () => loadJson<Texts>(KEY) ?? {};

/** What is on this page's screen. Another window's words aren't taken over: what is sent must be what is read here. */
let texts = stored();

function set(keys: string[], text?: string): void {
  const changed = Object.fromEntries(keys.map((key) => [key, text]));
  texts = { ...texts, ...changed };
  // Another window may have written something else meanwhile.
  const kept = JSON.stringify({ ...stored(), ...changed });
  saveItem(KEY, kept === '{}' ? null : kept);
}

export const typed = {
  /** What was written there, else `initial`. */
  text: (key: string, initial = ''): string => texts[key] ?? initial,

  has: (key: string): boolean => texts[key] !== undefined,

  set: (key: string, text: string): void => set([key], text),

  /** For a field's input event. */
  keep: (key: string) => (event: Event): void => set([key], (event.target as HTMLInputElement | HTMLTextAreaElement).value),

  forget: (...keys: string[]): void => set(keys),
};

/** At every start: who signs out may never have opened what keeps their words. */
export function installTyped(): void {
  whenUserLeaves(() => (texts = {}));
}
