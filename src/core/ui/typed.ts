import { userIsLeaving } from '../../net';
import { own } from '../../net/own';
import { perUser } from '../../net/per-user';
import { emit, on } from '../events';

// What the user has written and not yet handed over. It outlasts a failure, a list that is read again, and the page.

declare module '../events' {
  interface AppEvents {
    /** Another window has handed over what stands here, too: sent from both, it would be said twice. */
    'sent-elsewhere': { key: string; text: string };
  }
}

const NAME = 'kx_mem_typed_v1';

interface Texts {
  [key: string]: string | undefined;
}

const stored = () => own.get<Texts>(NAME) ?? {};

/** What this page has shown. Another window's words aren't taken over then: what is sent must be what is read here. */
const shown = perUser((): Texts => ({}));

function textOf(key: string): string | undefined {
  const texts = shown();
  if (!(key in texts)) texts[key] = stored()[key];
  return texts[key];
}

/** `changed` is all that this window knows better: another may have written something else meanwhile. */
function keep(changed: Texts): void {
  const kept = Object.entries({ ...stored(), ...changed }).filter(([, text]) => text !== undefined);
  own.set(NAME, kept.length > 0 ? Object.fromEntries(kept) : undefined);
}

function set(key: string, text: string): void {
  if (userIsLeaving()) return;
  shown()[key] = text;
  keep({ [key]: text });
}

const without = (keys: string[]): Texts => Object.fromEntries(keys.map((key) => [key, undefined]));

export const typed = {
  /** What was written there, else `initial`. */
  text: (key: string, initial = ''): string => textOf(key) ?? initial,

  has: (key: string): boolean => textOf(key) !== undefined,

  /** All whose names begin so. */
  names: (beginning: string): string[] => Object.keys({ ...stored(), ...shown() }).filter((key) => key.startsWith(beginning) && typed.has(key)),

  set,

  /** For a field's input event. */
  keep: (key: string) => (event: Event): void => set(key, (event.target as HTMLInputElement | HTMLTextAreaElement).value),

  /** Shows it in a field that isn't drawn with it. */
  showIn(field: HTMLInputElement | HTMLTextAreaElement, key: string, signal: AbortSignal): void {
    field.value ||= typed.text(key);
    on('sent-elsewhere', (sent) => {
      if (sent.key === key && sent.text === field.value) field.value = '';
    }, signal);
  },

  /** What has been written there in another window meanwhile stays. */
  forget(...keys: string[]): void {
    const now = stored();
    keep(without(keys.filter((key) => !typed.has(key) || textOf(key) === now[key])));
    Object.assign(shown(), without(keys));
  },

  forgetAll: (beginning: string): void => typed.forget(...typed.names(beginning)),
};

addEventListener('storage', ({ key: place, oldValue }) => {
  if (!place?.endsWith(`: ${NAME}`)) return;
  const now = stored();
  for (const [key, text] of Object.entries(JSON.parse(oldValue ?? '{}') as { [key: string]: string })) {
    if (key in now || shown()[key] !== text) continue;
    shown()[key] = undefined;
    emit('sent-elsewhere', { key, text });
  }
});
