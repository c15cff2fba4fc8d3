import type { Pcm } from '../../core/media';
import { SpeechSocket, type SpeechEvents } from '../../core/speech';
import { translateText } from '../translate-text';
import { Subtitles, type Pair } from './subtitles';

export interface InterpreterEvents extends Omit<SpeechEvents, 'onTranslation'> {
  /** Some text has changed. */
  onText(): void;
  /** A piece of speech is complete; its translation may still come. */
  onPair?(pair: Pair): void;
  onTranslated?(text: string): void;
}

/** Speech of one language on its way into another, and the text of both. */
export class Interpreter {
  readonly subtitles = new Subtitles();
  private readonly socket: SpeechSocket;
  /** Understood before a connection broke. It isn't heard again; its text is enough for a translation. */
  private untranslated: Pair[] = [];
  private translating = Promise.resolve();
  /** Of the languages before: what it still has to translate is awaited here, and tried again. */
  private earlier: Interpreter | undefined;

  constructor(
    readonly languages: { from: string; to: string; aloud?: () => Promise<boolean> },
    private readonly events: InterpreterEvents,
    private readonly signal: AbortSignal,
  ) {
    this.socket = new SpeechSocket(languages, {
      ...events,
      onSource: (text, final) => {
        this.subtitles.takeSource(text, final);
        events.onSource?.(text, final);
        events.onText();
      },
      onTranslation: (text, final) => {
        const pair = this.subtitles.takeTranslation(text, final);
        if (pair) events.onPair?.(pair);
        if (pair) events.onTranslated?.(pair.dst);
        events.onText();
      },
      onLost: (lost) => {
        this.setRestAside();
        events.onLost?.(lost);
      },
      onReady: () => {
        void this.translateRest();
        events.onReady?.();
      },
    }, signal);
  }

  get unheard(): Pcm[] {
    return this.socket.unheard;
  }

  send(frame: Pcm): void {
    this.socket.send(frame);
  }

  /** Nobody speaks any more. Resolves when the last words are in; false when the service couldn't hear everything. */
  async finish(wordsMs: number, connectMs: number, slowMs = 0): Promise<boolean> {
    const isHeard = await this.socket.finish(wordsMs, connectMs, slowMs);
    this.setRestAside();
    await this.translateRest();
    return isHeard;
  }

  /** The languages have changed: another one hears the sentence under way anew, and goes on. */
  passOn(next: Interpreter): void {
    for (const frame of this.socket.passOn()) next.send(frame);
    this.setRestAside();
    next.earlier = this;
    void this.translateRest();
  }

  private setRestAside(): void {
    const pair = this.signal.aborted ? undefined : this.subtitles.takeUntranslated();
    if (!pair) return;
    this.untranslated.push(pair);
    this.events.onPair?.(pair);
  }

  /** One that fails has its next turn when the connection is back, or at the end, which waits for what is under way. */
  private translateRest(): Promise<void> {
    return (this.translating = this.translating.then(async () => {
      await Promise.all([this.earlier?.translateRest(), this.translateUntranslated()]);
    }));
  }

  private async translateUntranslated(): Promise<void> {
    const pairs = this.untranslated;
    this.untranslated = [];
    await Promise.all(pairs.map(async (pair) => {
      try {
        pair.dst = await translateText(pair.src, this.languages.from, this.languages.to, { signal: this.signal });
        this.events.onTranslated?.(pair.dst);
        this.events.onText();
      } catch {
        // Until then the source stands alone.
        this.untranslated.push(pair);
      }
    }));
  }
}
