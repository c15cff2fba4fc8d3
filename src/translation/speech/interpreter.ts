import type { Pcm } from '../../core/media';
import { SpeechSocket, type SpeechEvents } from '../../core/speech';
import { Subtitles, type Pair } from './subtitles';
import { Untranslated } from './untranslated';

export interface InterpreterEvents extends Omit<SpeechEvents, 'onTranslation'> {
  /** Some text has changed. */
  onText(): void;
  /** A sentence is complete. Its translation may still come. */
  onPair?(pair: Pair): void;
  onTranslated?(text: string): void;
}

/** Unfinished work that one interpreter passes on to the next. */
interface Unfinished {
  /** The audio of the sentence under way. */
  speech: Pcm[];
  untranslated: Untranslated;
}

/** Translates the speech of one language, and holds the text of both. */
export class Interpreter {
  readonly subtitles = new Subtitles();
  private readonly socket: SpeechSocket;
  private readonly untranslated: Untranslated;

  constructor(
    readonly languages: { from: string; to: string; aloud?: () => Promise<boolean> },
    private readonly events: InterpreterEvents,
    private readonly signal: AbortSignal,
    { speech, untranslated = new Untranslated() }: Partial<Unfinished> = {},
  ) {
    this.untranslated = untranslated;
    this.socket = new SpeechSocket(languages, {
      ...events,
      onSource: (text, final) => {
        this.subtitles.takeSource(text, final);
        events.onSource?.(text, final);
        events.onText();
      },
      onTranslation: (text, final) => {
        const pair = this.subtitles.takeTranslation(text, final);
        if (pair) {
          events.onPair?.(pair);
          events.onTranslated?.(pair.dst);
          // The service works again: an earlier try may have failed.
          void this.translateRest();
        }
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
    }, signal, speech);
  }

  get unheard(): Pcm[] {
    return this.socket.unheard;
  }

  send(frame: Pcm): void {
    this.socket.send(frame);
  }

  /** Resolves when the last texts have come. False when the service didn't get all the audio. */
  async finish(wordsMs: number, connectMs: number, slowMs = 0): Promise<boolean> {
    const isHeard = await this.socket.finish(wordsMs, connectMs, slowMs);
    this.setRestAside();
    await this.translateRest();
    return isHeard;
  }

  /** Ends at once, and returns the unfinished work for an interpreter of other languages. */
  passOn(): Unfinished {
    const speech = this.socket.passOn();
    this.setRestAside();
    return { speech, untranslated: this.untranslated };
  }

  private setRestAside(): void {
    const pair = this.signal.aborted ? undefined : this.subtitles.takeUntranslated();
    if (!pair) return;
    this.untranslated.add(pair, this.languages);
    this.events.onPair?.(pair);
  }

  private translateRest(): Promise<void> {
    return this.untranslated.translate(({ dst }) => {
      this.events.onTranslated?.(dst);
      this.events.onText();
    }, this.signal);
  }
}
