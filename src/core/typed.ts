import { loadJson, saveItem, userIsLeaving } from '../net';
import { perUser } from '../net/per-user';

// What the user has written and not yet handed over. It outlasts a failure, a list that is read again, and the page.

const KEY = 'kx_mem_typed_v1';

interface Texts {
  [key: string]: string | undefined;
}

const stored = () => loadJson<Texts>(KEY) ?? {};

/** What is on this page's screen. Another window's words aren't taken over: what is sent must be what is read here. */
const texts = perUser(stored);

/** `changed` is all that this window knows better: another may have written something else meanwhile. */
function keep(changed: Texts): void {
  const kept = JSON.stringify({ ...stored(), ...changed });
  saveItem(KEY, kept === '{}' ? null : kept);
}

function set(key: string, text: string): void {
  if (userIsLeaving()) return;
  texts()[key] = text;
  keep({ [key]: text });
}

const without = (keys: string[]): Texts => Object.fromEntries(keys.map((key) => [key, undefined]));

export const typed = {
  /** What was written there, else `initial`. */
  text: (key: string, initial = ''): string => texts()[key] ?? initial,

  has: (key: string): boolean => texts()[key] !== undefined,

  /** All whose names begin so. */
  names: (beginning: string): string[] => Object.keys(texts()).filter((key) => key.startsWith(beginning) && typed.has(key)),

  set,

  /** For a field's input event. */
  keep: (key: string) => (event: Event): void => set(key, (event.target as HTMLInputElement | HTMLTextAreaElement).value),

  /** What has been written there in another window meanwhile stays. */
  forget(...keys: string[]): void {
    const now = stored();
    keep(without(keys.filter((key) => texts()[key] === undefined || texts()[key] === now[key])));
    Object.assign(texts(), without(keys));
  },

  /** All whose names begin so. */
  forgetAll: (beginning: string): void => typed.forget(...Object.keys({ ...stored(), ...texts() }).filter((key) => key.startsWith(beginning))),
};
