import { API, KestroAuth, loadTokens, socketAddress } from '../../net';
import { growingDelay, LiveSocket, type LiveSocketOptions, type LostConnection, type SocketMessage } from '../../net/live-socket';
import type { Pcm } from '../media';
import { KeptAudio } from './kept-audio';

/** What the service is to do with the speech. */
export type SpeechTask =
  /** Writes it down. The audio may have any rate. */
  | { sampleRate: number }
  /** Writes it down and translates it; `aloud` tells at each connection whether it is wanted as sound too. The audio has 16 kHz. */
  | { from: string; to: string; aloud?: () => Promise<boolean> };

/**
 * What comes back. A text that isn't final is a guess at the sentence under way: each one replaces the one before, and
 * sooner or later a final text takes its place. Final texts are added up.
 */
export interface SpeechEvents extends Pick<LiveSocketOptions, 'onError' | 'onLost' | 'retryDelay'> {
  onSource?(text: string, final: boolean): void;
  onTranslation?(text: string, final: boolean): void;
  /** Base64 of a sound that decodes by itself. */
  onAudio?(base64: string): void;
  /** The service takes audio, for the first time or again after a cut. */
  onReady?(): void;
  /** The service's own complaint; the connection stays. */
  onComplaint?(message: string): void;
}

const LOOK_MS = 500;
/** A service that hangs up sooner, without a word, doesn't work. */
const SOON_MS = 10_000;
/** More than a slow opening leaves behind: it was said in an outage, and the service needs its time for it. */
const LONG_BACKLOG_MS = 2000;
/** A service that has heard something says so by then. */
const ANSWER_MS = 5000;
/** More than remains of a sentence that is understood: it is another one. */
const REST_SECONDS = 2;
const LONGEST_RETRY_MS = 60_000;
/** Sound comes many times a second, except while a recording is paused. */
const PAUSE_MS = 20_000;
const TRANSLATION_RATE = 16_000;
const CLOSED_PROPERLY: LostConnection['code'][] = [1000, 1005];

/**
 * Speech on its way to the service, from one speaker in one language. It connects at once and as often as it has to,
 * each time with a fresh token. Frames may be sent from the first moment on: what the service hasn't heard yet, or hadn't
 * understood when the connection broke, is kept and sent once it listens.
 *
 * Ends with `finish`, which waits for the last words, or at once with the signal, which is silent from then on.
 */
export class SpeechSocket {
  private readonly socket: LiveSocket;
  private readonly kept: KeptAudio;
  private readonly guess = { source: '', translation: '' };
  /** The guesses at what has no final text yet, each with the newest frame when it came. */
  private readonly guessedBy = new Map<string, Pcm | undefined>();
  private understood = false;
  private understoodAt = 0;
  /** By then the service has understood what was said in an outage, at the latest. */
  private caughtUpAt = 0;
  /** No more audio comes, and the newest text is final. */
  private saidLast = false;
  private ready = false;
  private readyAt = 0;
  private saidAt = Date.now();
  /** How often in a row the service has taken all that is kept, and hung up. */
  private refusals = 0;
  private ending: {
    wordsMs: number;
    connectMs: number;
    slowMs: number;
    /** The service does. Where it hangs up on the rest again and again, there is nothing in that. */
    works: boolean;
    isDoubted?: boolean;
    done: (isHeard: boolean) => void;
  } | undefined;
  private endTimer: ReturnType<typeof setTimeout> | undefined;

  /** `before`: what was said already, and that nobody has understood. */
  constructor(private readonly task: SpeechTask, private readonly events: SpeechEvents, private readonly signal: AbortSignal, before: Pcm[] = []) {
    this.kept = new KeptAudio('sampleRate' in task ? task.sampleRate : TRANSLATION_RATE);
    for (const frame of before) this.kept.add(frame, true);
    this.socket = new LiveSocket({
      address: () => this.address(),
      // Only the recogniser says by itself when it is ready.
      onOpen: () => 'from' in task && this.listens(),
      onMessage: (message) => !signal.aborted && this.receive(message),
      onLost: (lost) => this.lost(lost),
      onError: () => events.onError?.(),
      retryDelay: (attempt) => this.pauseBefore(attempt),
    }, signal);
  }

  /** For the operators. */
  get state(): string {
    return this.ready ? 'ready' : this.socket.state;
  }

  /** What would be lost if the page ended now: said while the service can't hear it, or hasn't caught up with it yet. */
  get unheard(): Pcm[] {
    const isKnown = this.works && Date.now() >= this.caughtUpAt;
    return isKnown || this.socket.state === 'ended' ? [] : this.kept.frames;
  }

  private get hears(): boolean {
    return this.ready && !this.socket.isBehind;
  }

  /** It would have hung up by now, or said something. */
  private get works(): boolean {
    return this.hears && (this.understoodAt >= this.readyAt || Date.now() - this.readyAt > ANSWER_MS);
  }

  send(frame: Pcm): void {
    // By now the line may have died unnoticed, or the service hung up on the silence so often that the next attempt is far.
    if (Date.now() - this.saidAt > PAUSE_MS) this.socket.renew();
    this.saidAt = Date.now();
    if (this.ready) this.socket.send(frame);
    this.kept.add(frame, this.ready);
    if (this.hears && this.guessedBy.size === 0 && Date.now() >= this.caughtUpAt) this.kept.silent();
  }

  /** The sentence with this text is known from elsewhere; another connection needn't hear it again. */
  forget(text: string): void {
    this.dropSpeechOf(text);
    this.guess.source = '';
    this.guessedBy.clear();
  }

  /**
   * No more audio comes. Resolves when the last words are in: `wordsMs` after the service has heard everything, at the
   * latest. While it isn't connected, it gets `connectMs` to come back for what is kept. A slow one gets up to `slowMs`
   * more while it has said nothing at all, or has only guessed at the last sentence; and as long as an outage was, while
   * it still finds words in what it missed. False when the service couldn't hear everything.
   */
  async finish(wordsMs: number, connectMs = 0, slowMs = 0): Promise<boolean> {
    const isHeard = await new Promise<boolean>((done) => {
      this.ending = { wordsMs, connectMs, slowMs, works: this.works, done };
      this.signal.addEventListener('abort', () => done(false), { once: true });
      if (this.signal.aborted) done(false);
      else if (this.ready) this.askForLastWords();
      else this.endIn(connectMs);
    });
    clearTimeout(this.endTimer);
    this.socket.close();
    this.settle();
    this.kept.clear();
    return isHeard;
  }

  /** Ends at once, and gives the audio of the sentence under way to whoever goes on with it. */
  passOn(): Pcm[] {
    this.socket.close();
    this.dropTorn();
    const { frames } = this.kept;
    this.kept.clear();
    return frames;
  }

  private async address(): Promise<string> {
    // A long stream outlives its token. Without a network the stored one has to do.
    const token = await KestroAuth.freshAccess().catch(() => loadTokens().access ?? '');
    if ('sampleRate' in this.task) return socketAddress(API.asrStream, { token, sample_rate: String(this.task.sampleRate) });
    const { from, to, aloud } = this.task;
    return socketAddress(API.translateStream, { token, source_lang: from, target_lang: to, mode: (await aloud?.()) ? 's2s' : 's2t' });
  }

  /** Each connection gets up to minutes of sound again, which the user may pay for. */
  private pauseBefore(attempt: number): number {
    if (this.ready) this.refusals = Date.now() - this.readyAt < SOON_MS ? this.refusals + 1 : 0;
    const pause = (this.events.retryDelay ?? growingDelay)(attempt);
    return this.refusals > 2 ? Math.max(pause, Math.min(LONGEST_RETRY_MS, 1000 * 2 ** (this.refusals - 1))) : pause;
  }

  private endIn(ms: number, slowMs = 0): void {
    clearTimeout(this.endTimer);
    this.endTimer = setTimeout(() => {
      const ending = this.ending!;
      const isCatchingUp = this.caughtUpAt > Date.now() && Date.now() - this.understoodAt < ending.wordsMs;
      const isOwedWords = !this.understood || this.guessedBy.size > 0 || this.guess.translation || isCatchingUp;
      if (this.ready && this.socket.isBehind && ending.connectMs > 0) {
        // Connected, but in a dead zone.
        ending.connectMs -= ending.wordsMs;
        this.endIn(ending.wordsMs, slowMs);
        this.socket.cutIfStuck();
      } else if (slowMs > 0 && isOwedWords) {
        this.endIn(LOOK_MS, slowMs - LOOK_MS);
      } else if (this.ready && !this.saidLast && ending.connectMs > 0 && !ending.isDoubted) {
        // A line that has died without a word sounds like a speaker who says nothing more.
        ending.isDoubted = true;
        this.socket.hangUp();
      } else {
        ending.done(this.hears);
      }
    }, ms);
  }

  private askForLastWords(): void {
    this.socket.send(JSON.stringify('from' in this.task ? { type: 'finish' } : { action: 'finish' }));
    const { wordsMs, slowMs } = this.ending!;
    this.endIn(wordsMs, slowMs && slowMs + Math.max(0, this.caughtUpAt - Date.now()));
  }

  private listens(): void {
    this.ready = true;
    this.readyAt = Date.now();
    const backlogMs = this.kept.seconds * 1000;
    if (backlogMs > LONG_BACKLOG_MS) {
      this.understood = false;
      this.caughtUpAt = Date.now() + backlogMs;
    }
    for (const frame of this.kept.frames) this.socket.send(frame);
    if (this.ending) this.askForLastWords();
    this.events.onReady?.();
  }

  private receive(message: SocketMessage): void {
    const text = String(message.text ?? '');
    if (message.type === 'ready' && !('from' in this.task)) this.listens();
    if (message.type === 'result') this.take('source', text, message.final === true);
    if (message.type === 'subtitle.source') this.take('source', text, message.isFinal === true);
    if (message.type === 'subtitle.translation') this.take('translation', text, message.isFinal === true);
    if (message.type === 'audio.tts' && message.audio) this.events.onAudio?.(String(message.audio));
    if (message.type === 'error') this.events.onComplaint?.(String(message.message ?? ''));
  }

  private take(kind: 'source' | 'translation', text: string, final: boolean): void {
    this.socket.proven();
    this.refusals = 0;
    if (text) {
      this.understood = true;
      this.understoodAt = Date.now();
      if (this.ending) this.ending.works = true;
    }
    this.guess[kind] = final ? '' : text;
    if (kind === 'source') {
      const isBehind = Date.now() < this.caughtUpAt;
      if (final) this.dropSpeechOf(text);
      this.noteGuess(wordsOf(text), final);
      const isRestOwed = this.guessedBy.size > 0 || (isBehind && this.kept.seconds > REST_SECONDS);
      this.saidLast = final && this.ending !== undefined && !isRestOwed;
      this.events.onSource?.(text, final);
    } else {
      this.events.onTranslation?.(text, final);
    }
  }

  private dropSpeechOf(text: string): void {
    if (Date.now() < this.caughtUpAt) this.kept.understoodFirst(longestToSay(text));
    else this.kept.understood(this.guessedBy.get(wordsOf(text)));
  }

  /** A late final text leaves the guesses at the next sentence. */
  private noteGuess(words: string, final: boolean): void {
    if (!final) {
      if (words && !this.guessedBy.has(words)) this.guessedBy.set(words, this.kept.newest);
      return;
    }
    for (const guess of [...this.guessedBy.keys()]) {
      this.guessedBy.delete(guess);
      if (guess === words) return;
    }
  }

  private lost(lost: LostConnection): void {
    const wasReady = this.ready;
    this.ready = false;
    if (this.ending) {
      // Having said everything, the service hangs up. A cut is something else, unless it comes right after the last words:
      // heard again, they would be written twice.
      if (CLOSED_PROPERLY.includes(lost.code) || (wasReady && this.saidLast)) return this.ending.done(true);
      // Some proxies cut where the service hangs up.
      if (this.ending.works && this.refusals > 1) return this.ending.done(true);
      // Further attempts that fail get no more time.
      if (wasReady) this.endIn(this.ending.connectMs);
    }
    if (wasReady) this.dropTorn();
    this.events.onLost?.(lost);
  }

  /** The next connection hears the sentence again and replaces the guess at it, unless its beginning is gone. */
  private dropTorn(): void {
    if (this.kept.whole) return;
    this.kept.clear();
    this.settle();
  }

  /** Nothing better will come for these sentences. */
  private settle(): void {
    if (this.signal.aborted) return;
    const { source, translation } = this.guess;
    if (source) this.take('source', source, true);
    if (translation) this.take('translation', translation, true);
  }
}

/** A final text may differ from the last guess in its marks and capitals. */
const wordsOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

/** In seconds, for somebody who takes their time. A Chinese character is a syllable; other letters are a third of one. */
function longestToSay(text: string): number {
  const syllables = text.match(/[\u2E80-\uD7FF]/g)?.length ?? 0;
  return syllables * 0.33 + (text.length - syllables) * 0.1;
}
