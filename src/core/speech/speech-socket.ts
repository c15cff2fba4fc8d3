import { absoluteApi, API, KestroAuth, loadTokens, read } from '../../net';
import { LiveSocket, type LiveSocketOptions, type LostConnection, type SocketMessage } from '../../net/live-socket';
import type { Pcm } from '../media';
import { KeptAudio } from './kept-audio';

/** What the service is to do with the speech. */
export type SpeechTask =
  /** Transcribe it. The audio may have any rate. */
  | { sampleRate: number }
  /** Transcribe and translate it. The audio has 16 kHz. `aloud` is asked at each connection: true adds a spoken translation. */
  | { from: string; to: string; aloud?: () => Promise<boolean> };

/**
 * A text that isn't final is a guess at the sentence under way: each guess replaces the one before, and a final text
 * replaces the last guess. Final texts add up.
 */
export interface SpeechEvents extends Pick<LiveSocketOptions, 'onError' | 'onLost' | 'retryDelay'> {
  onSource?(text: string, final: boolean): void;
  onTranslation?(text: string, final: boolean): void;
  /** Base64 of a sound file. */
  onAudio?(base64: string): void;
  /** The service takes audio, for the first time or again after a cut. */
  onReady?(): void;
  /** An error message of the service. The connection stays open. */
  onComplaint?(message: string): void;
}

const TRANSLATION_RATE = 16_000;
/** Frames that wait follow those before after this time, or with the next frame that is spoken. */
const NEXT_FRAMES_MS = 150;
/** Audio comes many times a second, except while a recording is paused. */
const PAUSE_MS = 20_000;
/** A service that has heard words answers within this time. */
const ANSWER_MS = 5000;
const LOOK_MS = 500;
const CLOSED_PROPERLY: LostConnection['code'][] = [1000, 1005];

function socketAddress(path: string, query: { [name: string]: string }): string {
  const url = absoluteApi(path);
  url.protocol = url.protocol.replace('http', 'ws');
  url.search = new URLSearchParams(query).toString();
  return url.href;
}

interface Ending {
  wordsMs: number;
  connectMs: number;
  slowMs: number;
  /** How often the line was cut after the service had received everything. */
  cuts: number;
  done(isHeard: boolean): void;
}

/**
 * Sends the speech of one speaker in one language to the service, and reconnects as often as necessary. Audio is kept
 * until its sentence has a final text: a new connection hears the unfinished sentence again, and its texts replace the
 * last guess.
 *
 * Ends with `finish`, which waits for the last words, or with the signal: at once and without further events.
 */
export class SpeechSocket {
  private readonly socket: LiveSocket;
  private readonly audio: KeptAudio;
  private readonly guess = { source: '', translation: '' };
  /** Whether a final translation has followed the last final text. */
  private isTranslated = true;
  /** When the service began to take audio; 0 without a connection. */
  private readyAt = 0;
  private answeredAt = 0;
  private spokenAt = Date.now();
  private ending: Ending | undefined;
  private endTimer: ReturnType<typeof setTimeout> | undefined;
  private sendTimer: ReturnType<typeof setTimeout> | undefined;

  /** `before`: audio of an unfinished sentence that another socket has passed on. */
  constructor(
    private readonly task: SpeechTask,
    private readonly events: SpeechEvents,
    private readonly signal: AbortSignal,
    before: Pcm[] = [],
  ) {
    this.audio = new KeptAudio('sampleRate' in task ? task.sampleRate : TRANSLATION_RATE, [...before]);
    this.socket = new LiveSocket({
      address: () => this.address(),
      // The transcription service sends a message when it is ready.
      onOpen: () => 'from' in task && this.listens(),
      onMessage: (message) => !signal.aborted && this.receive(message),
      onLost: (lost) => this.lost(lost),
      onError: () => events.onError?.(),
      retryDelay: events.retryDelay,
    }, signal);
  }

  /** For telemetry. */
  get state(): string {
    return this.readyAt ? 'ready' : this.socket.state;
  }

  /** Audio that would be lost if the page ended now. */
  get unheard(): Pcm[] {
    const isAnswered = this.answeredAt >= this.readyAt || Date.now() - this.readyAt > ANSWER_MS;
    return this.hasSentAll && isAnswered ? [] : this.audio.frames;
  }

  private get hasSentAll(): boolean {
    return this.readyAt > 0 && this.audio.isAllSent && !this.socket.isBehind;
  }

  send(frame: Pcm): void {
    // The line may have died unnoticed, or the next attempt may be far away.
    if (Date.now() - this.spokenAt > PAUSE_MS) this.socket.renew();
    this.spokenAt = Date.now();
    this.audio.add(frame);
    this.sendWaiting();
  }

  /** The sentence under way has its text from elsewhere. */
  forget(): void {
    this.audio.clear();
    this.guess.source = '';
  }

  /**
   * Resolves `wordsMs` after the last audio was sent, or as soon as the service closes the connection. Without a
   * connection, it waits `connectMs` for one. A slow service has `slowMs` more for a first or a final text. False when the
   * service couldn't hear everything.
   */
  async finish(wordsMs: number, connectMs = 0, slowMs = 0): Promise<boolean> {
    const isHeard = await new Promise<boolean>((done) => {
      this.ending = { wordsMs, connectMs, slowMs, cuts: 0, done };
      this.signal.addEventListener('abort', () => done(false), { once: true });
      if (this.signal.aborted) return done(false);
      this.endIn(this.readyAt ? wordsMs : connectMs);
      this.sendWaiting();
    });
    clearTimeout(this.endTimer);
    this.socket.close();
    this.settle();
    this.audio.clear();
    return isHeard;
  }

  /** Ends at once. Returns the audio of the unfinished sentence for the next socket. */
  passOn(): Pcm[] {
    this.socket.close();
    return this.audio.frames;
  }

  private async address(): Promise<string> {
    // A long stream outlives its token. Without a network the stored one has to do.
    const token = await KestroAuth.freshAccess().catch(() => loadTokens().access ?? '');
    if ('sampleRate' in this.task) return socketAddress(API.asrStream, { token, sample_rate: String(this.task.sampleRate) });
    const { from, to, aloud } = this.task;
    return socketAddress(API.translateStream, { token, source_lang: from, target_lang: to, mode: (await aloud?.()) ? 's2s' : 's2t' });
  }

  private listens(): void {
    this.readyAt = Date.now();
    this.sendWaiting();
    this.events.onReady?.();
  }

  private sendWaiting(): void {
    clearTimeout(this.sendTimer);
    if (!this.readyAt || this.socket.state === 'ended') return;
    const isSilent = !this.guess.source && !this.socket.isBehind;
    for (const frame of this.audio.takeNext(isSilent)) this.socket.send(frame);
    if (!this.audio.isAllSent) this.sendTimer = setTimeout(() => this.sendWaiting(), NEXT_FRAMES_MS);
    else if (this.ending) this.askForLastWords(this.ending);
  }

  private askForLastWords({ wordsMs }: Ending): void {
    this.socket.send(JSON.stringify('from' in this.task ? { type: 'finish' } : { action: 'finish' }));
    this.endIn(wordsMs);
  }

  private endIn(ms: number): void {
    clearTimeout(this.endTimer);
    this.endTimer = setTimeout(() => this.end(this.ending!), ms);
  }

  private end(ending: Ending): void {
    const isTalking = Date.now() - this.answeredAt < ending.wordsMs;
    const isOwedText = this.answeredAt < this.readyAt || this.guess.source || this.guess.translation;
    if (!this.readyAt || ending.connectMs === 0) {
      ending.done(this.hasSentAll);
    } else if (!this.hasSentAll || isTalking) {
      this.endIn(LOOK_MS);
      this.socket.cutIfStuck();
    } else if (isOwedText && ending.slowMs > 0) {
      ending.slowMs -= LOOK_MS;
      this.endIn(LOOK_MS);
    } else {
      // A dead line sounds like silence, but is never closed properly.
      this.socket.hangUp();
    }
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
    this.answeredAt = Date.now();
    this.guess[kind] = final ? '' : text;
    if (final) this.isTranslated = kind === 'translation' || !('from' in this.task);
    if (kind === 'translation') return this.events.onTranslation?.(text, final);
    if (final && this.ending && this.hasSentAll) this.audio.clear();
    else if (final) this.audio.dropSentence();
    this.events.onSource?.(text, final);
  }

  private lost(lost: LostConnection): void {
    const { ending, hasSentAll } = this;
    // Perhaps the token was refused, which looks like any other loss: a request renews it, or finds out that the session has ended.
    if (lost.attempt === 2) void read(API.me).catch(() => undefined);
    // Failed attempts to reconnect don't extend the time.
    if (ending && this.readyAt) this.endIn(ending.connectMs);
    this.audio.sendAgain();
    this.readyAt = 0;
    if (ending && hasSentAll) {
      // Some services cut the line at the end in place of closing it.
      const isOver = CLOSED_PROPERLY.includes(lost.code) || (this.audio.isEmpty && this.isTranslated);
      if (isOver || (this.answeredAt > 0 && ++ending.cuts > 1)) return ending.done(true);
    }
    this.events.onLost?.(lost);
  }

  /** No better text will come for the sentence under way. Its translation isn't final: half of one may say the opposite. */
  private settle(): void {
    if (!this.signal.aborted && this.guess.source) this.events.onSource?.(this.guess.source, true);
  }
}
