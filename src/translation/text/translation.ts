import { latest, telemetry } from '../../core';
import { whenUserLeaves } from '../../net';
import { translateText } from '../translate-text';
import { cleanTextInput, isPhrase } from './clean-text';
import { addToTextHistory, clearTextHistory } from './history';
import { draft } from './open';
import { textPair } from './pair';
import { WordCard } from './word-card';

type Result = { state: 'none' | 'pending' | 'failed' } | { state: 'done'; text: string };

const TYPING_PAUSE_MS = 450;

const NOTHING = '请输入要翻译的内容';

/** One that was begun on an earlier visit may still be under way. */
const requests = latest();

/** What comes late mustn't be kept, nor sent, as the next user's. */
whenUserLeaves(() => {
  requests.begin();
  clearTextHistory();
});

/** The draft on its way into the other language, as one visit of the screen shows it. */
export class Translation {
  result: Result = draft.translation ? { state: 'done', text: draft.translation } : { state: 'none' };
  /** What is wrong with the text itself. */
  error = '';
  readonly word = new WordCard(() => this.changed());
  private pause = 0;
  /** What the result is of, or will be. */
  private asked = '';

  constructor(private readonly changed: () => void, private readonly onTranslated: (translation: string) => void, private readonly signal: AbortSignal) {
    signal.addEventListener('abort', () => {
      this.wait();
      this.word.clear();
    });
  }

  /** The text goes on; nothing is sent before `soon` or `now`. */
  wait(): void {
    clearTimeout(this.pause);
  }

  /** The user has changed the text. */
  typed(pauseMs?: number): void {
    if (cleanTextInput(draft.text)) {
      this.error = '';
      this.soon(pauseMs);
    } else {
      this.forget();
      if (draft.text) this.error = NOTHING;
    }
    this.changed();
  }

  soon(pauseMs = TYPING_PAUSE_MS): void {
    this.wait();
    if (cleanTextInput(draft.text) !== this.asked) draft.owed = draft.text;
    this.pause = window.setTimeout(() => void this.now(), pauseMs);
  }

  async now(): Promise<void> {
    this.wait();
    const text = cleanTextInput(draft.text);
    this.error = text ? '' : NOTHING;
    if (!text || text === this.asked) return this.changed();
    draft.owed = this.asked = text;
    const isNewest = requests.begin();
    this.show({ state: 'pending' });
    const { sl, tl } = textPair;
    try {
      const translation = await translateText(text, sl, tl);
      if (!isNewest()) return;
      addToTextHistory(text, translation, `${sl}:${tl}`);
      if (cleanTextInput(draft.text) === text) Object.assign(draft, { translation, owed: '' });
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

  /** Whatever is still under way belongs to a text that is gone. */
  forget(): void {
    this.wait();
    requests.begin();
    this.asked = draft.owed = '';
    this.error = '';
    this.show({ state: 'none' });
  }

  show(next: Result): void {
    this.result = next;
    draft.translation = next.state === 'done' ? next.text : '';
    this.word.clear();
    this.changed();
  }
}
