import { latest, telemetry } from '../../core';
import { PAUSE_IN_WORD_MS } from '../../core/ui/pause-in-word';
import { whenUserLeaves } from '../../net';
import { stopReading } from '../aloud/reading';
import { translateText } from '../translate-text';
import { cleanTextInput, isPhrase } from './clean-text';
import { addToTextHistory, clearTextHistory } from './history';
import { noteTranslated, textScreen } from './open';
import { textPair } from './pair';
import { WordCard } from './word-card';

interface Result {
  state: 'none' | 'pending' | 'failed' | 'done';
  /** The translation. While a longer or shorter text is being translated, the last one. */
  text?: string;
}

const TYPING_PAUSE_MS = 450;

const NOTHING = '请输入要翻译的内容';

/** Shared by all visits of the screen: a request of the last visit may still be running. */
const requests = latest();

/** A late translation must not be stored for the next user. */
whenUserLeaves(() => {
  requests.begin();
  clearTextHistory();
});

/** Translates the text of the text screen, for one visit. */
export class Translation {
  result: Result = textScreen.translation ? { state: 'done', text: textScreen.translation } : { state: 'none' };
  /** A fault of the text itself. */
  error = '';
  readonly word = new WordCard(() => this.changed());
  private pause = 0;
  /** The text of the result, or of the running request. On a new visit, the text may have changed since its translation. */
  private asked = textScreen.translation && !this.isOwed ? cleanTextInput(textScreen.text) : '';

  constructor(
    private readonly changed: () => void,
    private readonly onTranslated: (translation: string) => void,
    private readonly isSpeaking: () => boolean,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => {
      this.wait();
      this.word.clear();
    });
  }

  /** The shown text waits for its translation. */
  get isOwed(): boolean {
    const text = cleanTextInput(textScreen.text);
    return text !== '' && text === cleanTextInput(textScreen.untranslated);
  }

  /** The shown text has no translation and waits for none: the languages have changed, or it was opened for editing. */
  get isMissing(): boolean {
    return this.result.state === 'none' && !this.isOwed && cleanTextInput(textScreen.text) !== '';
  }

  /** Cancels a translation that was planned by `soon`. */
  wait(): void {
    clearTimeout(this.pause);
    this.pause = 0;
  }

  /** The user speaks on: a planned translation waits for the new words. */
  putOff(): void {
    if (this.pause) this.soon(PAUSE_IN_WORD_MS);
  }

  /** The user has changed the text. */
  typed(pauseMs?: number): void {
    if (cleanTextInput(textScreen.text)) {
      this.error = '';
      this.soon(pauseMs);
    } else {
      this.forget();
      textScreen.untranslated = '';
      if (textScreen.text) this.error = NOTHING;
    }
    this.changed();
  }

  /** The text has changed. It waits for its translation, unless that is shown: a letter was typed and deleted again. */
  noteText(): void {
    const isTranslated = this.result.state === 'done' && cleanTextInput(textScreen.text) === this.asked;
    textScreen.untranslated = isTranslated ? '' : textScreen.text;
  }

  soon(pauseMs = TYPING_PAUSE_MS): void {
    this.wait();
    this.noteText();
    this.pause = window.setTimeout(() => (this.isSpeaking() ? this.putOff() : void this.now()), pauseMs);
  }

  async now(): Promise<void> {
    this.wait();
    const text = cleanTextInput(textScreen.text);
    this.error = text ? '' : NOTHING;
    if (!text || text === this.asked) return this.changed();
    // Whoever types on stays at the end of a long translation. That of another text is shown from its beginning.
    const goesOn = text.startsWith(this.asked.slice(0, 10));
    textScreen.untranslated = this.asked = text;
    const isNewest = requests.begin();
    this.show({ state: 'pending', text: goesOn ? this.result.text : '' });
    const { sl, tl } = textPair;
    try {
      const translation = await translateText(text, sl, tl);
      if (!isNewest()) return;
      addToTextHistory(text, translation, `${sl}:${tl}`);
      noteTranslated(text);
      // The user may have left, and chosen another language or another text.
      if (tl === textPair.tl && cleanTextInput(textScreen.text) === text) textScreen.translation = translation;
      if (this.signal.aborted) return;
      this.show({ state: 'done', text: translation });
      this.onTranslated(translation);
      if (isPhrase(text)) void this.word.explain(text);
    } catch (failure) {
      if (!isNewest() || this.signal.aborted) return;
      this.asked = '';
      this.show({ state: 'failed' });
      telemetry('translation_failed', 'warn', String((failure as Error).message).slice(0, 180));
    }
  }

  /** Another text or other languages replace those of the result, or of a running request. */
  forget(): void {
    this.wait();
    stopReading();
    requests.begin();
    this.asked = '';
    this.error = '';
    this.show({ state: 'none' });
  }

  /** Shows the translation that the text already has. */
  recall(translation: string): void {
    noteTranslated(textScreen.text);
    this.asked = cleanTextInput(textScreen.text);
    this.show({ state: 'done', text: translation });
  }

  private show(next: Result): void {
    this.result = next;
    textScreen.translation = (next.state === 'done' && next.text) || '';
    this.word.clear();
    this.changed();
  }
}
