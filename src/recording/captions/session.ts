import { telemetry } from '../../core';
import { odJoinSeg } from '../../core/speech/join-segments';
import type { Pcm } from '../../core/media';
import { SpeechSocket } from '../../core/speech';
import { track } from '../../core/telemetry/track';
import type { LostConnection } from '../../net/live-socket';
import { currentRecording } from '../current';
import { noteSession } from '../recording';
import { openSource, type CaptionOptions, type CaptionSource } from './source';
import type { CaptionState } from './state';
import { drawCaptions } from './view';

const NO_RESULT_MS = 15_000;
const LAST_WORDS_MS = 2500;
/** After a result of the recogniser, text of other streams is refused for this long. */
const RECENT_MS = 4000;

/** Two recognisers may set different punctuation marks. */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '');

const asText = (facts: object) => Object.entries(facts).map(([name, value]) => `${name}=${value}`).join(' ');

/** The captions of one recording. Closing them also closes their audio and socket, and stops all changes to the state. */
export class CaptionSession {
  private readonly scope = new AbortController();
  private readonly signal = this.scope.signal;
  /** Aborted at stop, while the socket still delivers the last sentence. */
  private readonly capture = new AbortController();
  private speech?: SpeechSocket;
  private source?: CaptionSource;
  private readonly listeners = new Set<(frame: Pcm, sampleRate: number) => void>();
  private text = '';
  private hasText = false;
  /** The audio source couldn't be opened. */
  private hasNoSound = false;
  private unavailable = false;
  private lastResultAt = performance.now();
  /** Sentences that another stream has offered since the recogniser's last final text, which may never come to them. */
  private offered = '';

  constructor(private readonly state: CaptionState) {
    this.signal.addEventListener('abort', () => this.capture.abort(), { once: true });
    this.draw();
  }

  /** Never rejects: the recording goes on without captions. */
  async open(options: CaptionOptions): Promise<void> {
    try {
      this.source = await openSource(options, (frame) => this.send(frame), this.capture.signal);
    } catch (error) {
      if (this.capture.signal.aborted) return;
      this.hasNoSound = true;
      telemetry('stream_audio_fail', 'warn', String(error).slice(0, 200));
      track('asr', 'stream_audio_fail', { error: String(error).slice(0, 200) });
      return this.showUnavailable();
    }
    if (this.capture.signal.aborted) return;
    telemetry('stream_audio_ready', 'info', `sampleRate=${this.source.sampleRate} ${asText(this.source.report())}`);
    this.connect(this.source.sampleRate);
    const watchdog = setTimeout(() => this.missResult(), NO_RESULT_MS);
    this.capture.signal.addEventListener('abort', () => clearTimeout(watchdog), { once: true });
  }

  /**
   * Ends the capture at once and gives the recogniser a moment for the last sentence. Resolves with the text of this
   * recording, even when the next one has started.
   */
  async finish(): Promise<string> {
    this.capture.abort();
    await this.speech?.finish(LAST_WORDS_MS);
    this.close();
    return this.text;
  }

  close(): void {
    if (this.signal.aborted) return;
    this.text = this.state.finalText + this.state.partialText;
    this.scope.abort();
  }

  /** Takes text that live interpretation has recognised, while the captions' own recogniser is silent. */
  accept(text: string, final: boolean): boolean {
    if (this.capture.signal.aborted || !text) return false;
    const isSilent = performance.now() - this.lastResultAt > RECENT_MS;
    const repeated = final && lettersOf(this.state.finalText).endsWith(lettersOf(text));
    const all = odJoinSeg(this.offered, repeated ? '' : text);
    if (final) this.offered = isSilent ? '' : all;
    if (!isSilent) return false;
    // After a pause, the recogniser is silent too, and what was offered may be its last sentence in other words. If it is still
    // silent at the end of the next sentence, it isn't there.
    this.take(final ? all : text, final);
    if (final && all) this.speech?.forget();
    return true;
  }

  listen(onFrame: (frame: Pcm, sampleRate: number) => void, signal: AbortSignal): boolean {
    if (this.hasNoSound || this.capture.signal.aborted) return false;
    this.listeners.add(onFrame);
    signal.addEventListener('abort', () => this.listeners.delete(onFrame), { once: true });
    return true;
  }

  draw(): void {
    drawCaptions(this.state, this.unavailable);
  }

  private connect(sampleRate: number): void {
    this.speech = new SpeechSocket({ sampleRate }, {
      onSource: (text, final) => {
        this.lastResultAt = performance.now();
        if (final) this.offered = '';
        this.take(text, final);
      },
      onComplaint: (message) => this.failed('rt_ws_err', message.slice(0, 120)),
      onError: () => this.failed('rt_ws_error', 'ws'),
      onLost: (lost) => this.lost(lost),
    }, this.signal);
  }

  private send(frame: Pcm): void {
    if (this.state.paused) return;
    this.speech?.send(frame);
    for (const listener of this.listeners) listener(frame, this.source?.sampleRate ?? 16_000);
  }

  private take(text: string, final: boolean): void {
    const { finalText } = this.state;
    const all = odJoinSeg(finalText, text);
    if (final) this.state.finalText = all;
    this.state.partialText = final ? '' : all.slice(finalText.length);
    this.hasText = true;
    this.unavailable = false;
    this.draw();
    const recording = currentRecording();
    if (!recording) return;
    recording.liveText = all;
    if (final) noteSession(recording);
  }

  private lost({ code, attempt, delayMs }: LostConnection): void {
    telemetry('rt_ws_reconnect', 'warn', `n=${attempt} delay=${delayMs} code=${code}`);
    if (!this.hasText) this.failed('rt_ws_close_early', `code=${code}`);
  }

  private missResult(): void {
    if (this.hasText) return;
    const facts: { [fact: string]: unknown } = { ...this.source!.report(), ws: this.speech!.state };
    this.failed('rt_no_result', asText(facts));
    if (facts.path !== 'native') track('asr', 'asr_no_result', facts);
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
