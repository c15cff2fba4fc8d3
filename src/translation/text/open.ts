import { $, navigateTo } from '../../core';
import { typed } from '../../core/ui/typed';
import { whenUserLeaves } from '../../net';

const FOCUS_MS = 60;

/** Kept until it is translated: a killed page doesn't lose it. */
const OWED = 'text to translate';

/** What the text screen shows when it is entered: it is all there again after a look at another screen. */
export const draft = {
  text: typed.text(OWED),
  translation: '',
  /** The text whose translation is still to come, also when the screen is left meanwhile. */
  get owed() {
    return typed.text(OWED);
  },
  set owed(text: string) {
    if (text) typed.set(OWED, text);
    else if (typed.has(OWED)) typed.forget(OWED);
  },
  /** Listens at once: the microphone key of the tab's first screen is being held. */
  holding: false,
};

whenUserLeaves(() => Object.assign(draft, { text: '', translation: '' }));

export function openText(text = '', translation = ''): void {
  Object.assign(draft, { text, translation, owed: translation ? '' : text, holding: false });
  navigateTo('talk-text');
}

/** For somebody who will go on typing; nothing is translated before that. */
export function openTyping(text = ''): void {
  Object.assign(draft, { text, translation: '', owed: '', holding: false });
  navigateTo('talk-text');
  setTimeout(() => $('#od-tt-in')?.focus(), FOCUS_MS);
}

/** For a held microphone key elsewhere; the release is heard on the whole page. */
export function openDictation(): void {
  Object.assign(draft, { text: '', translation: '', owed: '', holding: true });
  // Who lets go before the screen is there doesn't want to be heard any more.
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => (draft.holding = false), { once: true });
  navigateTo('talk-text');
}
