import type { Pcm } from '../../core/media';
import { Interpreter, type InterpreterEvents } from '../speech/interpreter';
import { languagesOfSide } from '../sessions/session';
import type { UnheardSpeech } from '../sessions/unheard-speech';
import { joined, type Pair } from '../speech/subtitles';
import { talkConfig } from '../settings';

export type Side = 'me' | 'them';

/** How long unsent audio waits for a connection. */
const CONNECT_MS = 86_400_000;
const LAST_WORDS_MS = 1800;
/** The extra time on a slow line. */
const SLOW_WORDS_MS = 10_000;

/**
 * The speech during one press of a key. Each turn has its own connection, so that late texts belong to the right turn when
 * the speakers change quickly.
 */
export class Turn {
  readonly languages: { from: string; to: string };
  /** The user's language and the other person's. They may choose others for the next turn, or the next conversation. */
  readonly languagePair = `${talkConfig.langMe}:${talkConfig.langThem}`;
  /** When the connection was lost; 0 while there is one, or none is needed. */
  offlineSince = Date.now();
  /** False until the first audio comes. */
  hasSound = false;
  /** The translation that hasn't been spoken yet. */
  unspoken = '';
  /** The source text as the user has corrected it, until that is translated. */
  correction = '';
  /** The complete text. The user may correct it. */
  private whole: Pair | undefined;
  private ending: Promise<void> | undefined;
  private readonly scope = new AbortController();
  private readonly interpreter: Interpreter;

  constructor(readonly dir: Side, /** Seconds since the conversation began. */ readonly t0: number, events: InterpreterEvents) {
    this.languages = languagesOfSide({ lang_pair: this.languagePair }, dir);
    this.interpreter = new Interpreter(this.languages, events, this.scope.signal);
  }

  get text(): Pair {
    return this.whole ?? this.interpreter.subtitles.text;
  }

  get complete(): boolean {
    return this.whole !== undefined;
  }

  get unheard(): Omit<UnheardSpeech, 'at'> | undefined {
    const { unheard: frames, subtitles } = this.interpreter;
    if (frames.length === 0) return undefined;
    return { understood: joined([...subtitles.pairs, subtitles.settled]), languages: this.languages, frames };
  }

  get isEmpty(): boolean {
    return !this.text.src && !this.text.dst;
  }

  send(frame: Pcm): void {
    this.hasSound = true;
    this.interpreter.send(frame);
  }

  finish(): Promise<void> {
    this.ending ??= this.interpreter.finish(LAST_WORDS_MS, CONNECT_MS, SLOW_WORDS_MS).then(() => this.close());
    return this.ending;
  }

  /** Ends at once, with the text so far. */
  close(): void {
    this.whole ??= this.interpreter.subtitles.whole;
    this.offlineSince = 0;
    this.scope.abort();
  }

  correct(src: string, dst: string): void {
    this.whole = { src, dst };
    this.correction = '';
  }
}

