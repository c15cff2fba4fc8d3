import { userIsLeaving } from '../../net';
import { own } from '../../net/own';
import { perUser } from '../../net/per-user';
import { emit, on } from '../events';

// Unsent text of input fields, by key. It survives failures, redraws and reloads.

declare module '../events' {
  interface AppEvents {
    /** Another window has sent the text that this one shows too, which must not be sent again. */
    'sent-elsewhere': { key: string; text: string };
  }
}

const NAME = 'kx_mem_typed_v1';

interface Texts {
  [key: string]: string | undefined;
}

const stored = () => own.get<Texts>(NAME) ?? {};

/** Texts that this window has shown. Changes by other windows don't replace them: users send what they see. */
const shown = perUser((): Texts => ({}));

function textOf(key: string): string | undefined {
  const texts = shown();
  if (!(key in texts)) texts[key] = stored()[key];
  return texts[key];
}

/** Stores only this window's changes, because other windows may have changed other texts. */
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
  /** The typed text, or `initial`. */
  text: (key: string, initial = ''): string => textOf(key) ?? initial,

  has: (key: string): boolean => textOf(key) !== undefined,

  /** Keys with this beginning that have text. */
  names: (beginning: string): string[] =>
    Object.keys({ ...stored(), ...shown() }).filter((key) => key.startsWith(beginning) && typed.has(key)),

  set,

  /** Handler for a field's `input` event. */
  keep: (key: string) => (event: Event): void => set(key, (event.target as HTMLInputElement | HTMLTextAreaElement).value),

  /** Shows the text in a field that isn't part of a template. */
  showIn(field: HTMLInputElement | HTMLTextAreaElement, key: string, signal: AbortSignal): void {
    field.value ||= typed.text(key);
    on('sent-elsewhere', (sent) => {
      if (sent.key === key && sent.text === field.value) field.value = '';
    }, signal);
  },

  /** Forgets texts, except those that another window has changed since. */
  forget(...keys: string[]): void {
    const now = stored();
    keep(without(keys.filter((key) => textOf(key) === now[key])));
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
