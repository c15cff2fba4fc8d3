import { $, navigateTo } from '../../core';
import { typed } from '../../core/ui/typed';
import { whenUserLeaves } from '../../net';
import { cleanTextInput } from './clean-text';

const FOCUS_MS = 60;

/** The key of a text without a translation: it survives a killed page. */
const UNTRANSLATED = 'text to translate';

/** The state of the text screen. It outlives the screen. */
export const textScreen = {
  text: '',
  translation: '',
  /** The text whose translation is still to come. */
  get untranslated() {
    return typed.text(UNTRANSLATED);
  },
  set untranslated(text: string) {
    if (text) typed.set(UNTRANSLATED, text);
    else if (typed.has(UNTRANSLATED)) typed.forget(UNTRANSLATED);
  },
  /** The microphone key of another screen is being held: dictation begins with the text screen. */
  holding: false,
};

whenUserLeaves(() => Object.assign(textScreen, { text: '', translation: '' }));

/** The text has its translation. Another one that waits for its own stays stored. */
export function noteTranslated(text: string): void {
  if (cleanTextInput(text) === cleanTextInput(textScreen.untranslated)) textScreen.untranslated = '';
}

export function openText(text = '', translation = ''): void {
  Object.assign(textScreen, { text, translation, holding: false });
  if (translation) noteTranslated(text);
  else textScreen.untranslated = text;
  navigateTo('talk-text');
}

/** Opens the text for editing. It isn't translated before the first change. */
export function openTyping(text = ''): void {
  Object.assign(textScreen, { text, translation: '', untranslated: '', holding: false });
  navigateTo('talk-text');
  setTimeout(() => $('#od-tt-in')?.focus(), FOCUS_MS);
}

/** For a microphone key on another screen. The dictation continues a text that waits for its translation. */
export function openDictation(): void {
  Object.assign(textScreen, { text: textScreen.untranslated, translation: '', holding: true });
  // Released before the text screen is shown: nothing is dictated.
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => (textScreen.holding = false), { once: true });
  navigateTo('talk-text');
}
