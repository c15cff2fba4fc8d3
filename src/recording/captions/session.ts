import { telemetry } from '../../core';
import type { Pcm } from '../../core/media';
import { API, KestroAuth, LiveSocket, loadTokens, socketAddress, type LostConnection, type SocketMessage } from '../../net';
import { openSource, type CaptionOptions, type CaptionSource } from './source';
import type { CaptionState } from './state';
import { drawCaptions } from './view';

/** About 20 s of audio wait for a recogniser that is still getting ready. */
const WAITING_FRAMES = 200;
const NO_RESULT_MS = 15_000;
const LAST_WORDS_MS = 2500;
/** While the recogniser has spoken this recently, nobody else's text is taken. */
const RECENT_MS = 4000;

/** The captions of one recording. Everything it opens ends with it, and once closed it changes nothing any more. */
export class CaptionSession {
  private readonly scope = new AbortController();
  private readonly signal = this.scope.signal;
  /** Ends at stop, while the socket still brings the last words. */
  private readonly capture = new AbortController();
  private socket?: LiveSocket;
  private source?: CaptionSource;
  private ready = false;
  private waiting: Pcm[] = [];
  private finished?: Promise<string>;
  private text = '';
  private heard = false;
  private unavailable = false;
  private lastResultAt = Date.now();

  constructor(private readonly state: CaptionState) {
    this.signal.addEventListener('abort', () => this.capture.abort(), { once: true });
    this.draw();
  }

  /** Never fails: a recording goes on without captions. */
  async open(options: CaptionOptions): Promise<void> {
    try {
      this.source = await openSource(options, (frame) => this.send(frame), this.capture.signal);
    } catch (error) {
      if (this.capture.signal.aborted) return;
      telemetry('stream_audio_fail', 'warn', String(error).slice(0, 200));
      return this.showUnavailable();
    }
    if (this.capture.signal.aborted) return;
    telemetry('stream_audio_ready', 'info', `sampleRate=${this.source.sampleRate} ${this.source.report()}`);
    this.connect(this.source.sampleRate);
    const watchdog = setTimeout(() => this.missResult(), NO_RESULT_MS);
    this.capture.signal.addEventListener('abort', () => clearTimeout(watchdog), { once: true });
  }

  /**
   * Ends the capture at once and gives the recogniser a moment for the sentence under way. Resolves with the text of
   * this recording, whatever has been started since.
   */
  finish(): Promise<string> {
    this.finished ??= this.finishOnce();
    return this.finished;
  }

  close(): void {
    if (this.signal.aborted) return;
    this.text = this.state.finalText + this.state.partialText;
    this.scope.abort();
  }

  /** Takes text that live interpretation has recognised, once the recogniser itself has fallen silent. */
  accept(text: string, final: boolean): boolean {
    if (this.capture.signal.aborted || !text || Date.now() - this.lastResultAt <= RECENT_MS) return false;
    const repeated = final && this.state.finalText.endsWith(text);
    this.take(repeated ? '' : text, final);
    return true;
  }

  draw(): void {
    drawCaptions(this.state, this.unavailable);
  }

  private async finishOnce(): Promise<string> {
    this.capture.abort();
    await this.socket?.finish(JSON.stringify({ action: 'finish' }), LAST_WORDS_MS);
    this.close();
    return this.text;
  }

  private connect(sampleRate: number): void {
    this.socket = new LiveSocket({
      address: async () => {
        // A long recording outlives its token. Without a network the stored one has to do.
        const token = await KestroAuth.freshAccess().catch(() => loadTokens().access ?? '');
        return socketAddress(API.asrStream, { token, sample_rate: String(sampleRate) });
      },
      onMessage: (message) => this.receive(message),
      onError: () => this.failed('rt_ws_error', 'ws'),
      onLost: (lost) => this.lost(lost),
    }, this.signal);
  }

  private send(frame: Pcm): void {
    if (this.state.paused) return;
    if (this.ready) this.socket!.send(frame);
    else if (this.socket && this.socket.state !== 'waiting' && this.waiting.length < WAITING_FRAMES) this.waiting.push(frame);
  }

  private receive(message: SocketMessage): void {
    if (message.type === 'ready') {
      this.ready = true;
      for (const frame of this.waiting.splice(0)) this.socket!.send(frame);
    }
    if (message.type === 'result') {
      this.socket!.proven();
      this.lastResultAt = Date.now();
      this.take(String(message.text ?? ''), message.final === true);
    }
    if (message.type === 'error') this.failed('rt_ws_err', String(message.message ?? '').slice(0, 120));
  }

  private take(text: string, final: boolean): void {
    if (final) this.state.finalText += text;
    this.state.partialText = final ? '' : text;
    this.heard = true;
    this.unavailable = false;
    this.draw();
  }

  private lost({ code, attempt, delayMs }: LostConnection): void {
    this.ready = false;
    this.waiting = [];
    telemetry('rt_ws_reconnect', 'warn', `n=${attempt} delay=${delayMs} code=${code}`);
    if (!this.heard) this.failed('rt_ws_close_early', `code=${code}`);
    // The next connection starts a new sentence; this one must not be overwritten by it.
    if (this.state.partialText) this.take(this.state.partialText, true);
  }

  private missResult(): void {
    if (!this.heard) this.failed('rt_no_result', `${this.source!.report()} wsReady=${this.ready} ws=${this.socket!.state}`);
  }

  private failed(event: string, detail: string): void {
    telemetry(event, 'warn', detail);
    this.showUnavailable();
  }

  private showUnavailable(): void {
    this.unavailable = true;
    this.draw();
  }
}
