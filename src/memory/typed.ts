import { loadJson, saveItem, whenUserLeaves } from '../net';

// What the user has written and not yet handed over. It outlasts a failure, a list that is read again, and the page.

const KEY = 'kx_mem_typed_v1';

let texts: { [key: string]: string } = loadJson(KEY) ?? {};

function store(): void {
  saveItem(KEY, Object.keys(texts).length ? JSON.stringify(texts) : null);
}

export const typed = {
  /** What was written there, else `initial`. */
  text: (key: string, initial = ''): string => texts[key] ?? initial,

  has: (key: string): boolean => key in texts,

  /** For a field's input event. */
  keep: (key: string) => (event: Event): void => {
    texts[key] = (event.target as HTMLInputElement | HTMLTextAreaElement).value;
    store();
  },

  forget(...keys: string[]): void {
    for (const key of keys) delete texts[key];
    store();
  },
};

// Another window has written something: storing this one's texts doesn't take it away.
addEventListener('storage', ({ key }) => {
  if (key === KEY) texts = loadJson(KEY) ?? {};
});

// The stored ones go too, also where nobody has opened this.
whenUserLeaves(() => (texts = {}));
