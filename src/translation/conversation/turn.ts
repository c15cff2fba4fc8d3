import type { Pcm } from '../../core/media';
import { Interpreter, type InterpreterEvents } from '../speech/interpreter';
import type { UnheardSpeech } from '../sessions/unheard-speech';
import { joined, type Pair } from '../speech/subtitles';
import { talkConfig } from '../settings';

export type Side = 'me' | 'them';

/** What one side speaks, and what the other reads. */
function languagesOfSide(side: Side): { from: string; to: string } {
  const { langMe, langThem } = talkConfig;
  return side === 'me' ? { from: langMe, to: langThem } : { from: langThem, to: langMe };
}

/** Sound that couldn't be sent yet waits for the network this long. */
const CONNECT_MS = 86_400_000;
const LAST_WORDS_MS = 1800;
/** On a slow line they come later, and still belong here. */
const SLOW_WORDS_MS = 10_000;

/**
 * What one person says while holding a key. Each has a connection of its own, so that its last words find it, however
 * quickly the other one speaks.
 */
export class Turn {
  readonly languages: { from: string; to: string };
  /** Since when it has had no connection; 0 while there is one, or none is needed any more. */
  offlineSince = Date.now();
  /** False until the microphone is open: nothing can have been said. */
  hasSound = false;
  /** Translated but not yet spoken. */
  unspoken = '';
  /** Once the last words are in; the user may change it by hand. */
  private whole: Pair | undefined;
  private corrections = 0;
  private ending: Promise<void> | undefined;
  private readonly scope = new AbortController();
  private readonly interpreter: Interpreter;

  constructor(readonly dir: Side, /** Seconds since the conversation began. */ readonly t0: number, events: InterpreterEvents) {
    this.languages = languagesOfSide(dir);
    this.interpreter = new Interpreter(this.languages, events, this.scope.signal);
  }

  get text(): Pair {
    return this.whole ?? this.interpreter.subtitles.text;
  }

  get complete(): boolean {
    return this.whole !== undefined;
  }

  /** How many of its pieces are finished; a correction counts as one more. */
  get finished(): number {
    return this.interpreter.subtitles.pairs.length + Number(this.complete) + this.corrections;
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

  /** At once: what is there stays as it is. */
  close(): void {
    this.whole ??= this.text;
    this.offlineSince = 0;
    this.scope.abort();
  }

  correct(src: string, dst: string): void {
    this.whole = { src, dst };
    this.corrections++;
  }
}

