/*
 * Turns the speech of one key press into text. Frames go from the microphone to a `SpeechSocket`,
 * and its texts come back through `take` to the caller. `capture` covers the microphone alone,
 * while `scope` covers the whole dictation and takes `capture` down with it. That split lets
 * `finish` close the microphone and still wait for the last words.
 */
import { toast } from '../../core';
import type { Pcm } from '../../core/media';
import { SpeechSocket, type SpeechTask } from '../../core/speech';
import { odCleanSeg, odJoinSeg } from '../../core/speech/join-segments';
import { talkConfig } from '../settings';
import { listenToMicrophone, type Delivered } from '../speech/microphone';
import { textPair } from './pair';

const UNAVAILABLE = '语音识别暂不可用';
const LOST = '麦克风已断开 · 请松开后重新按住说话';
const LAST_WORDS_MS = 1800;
const CONNECT_MS = 5000;

/**
 * The speech task never gets "auto": it is replaced by `langMe`, or by "zh" when that is empty. As
 * a default parameter, this is evaluated anew for each press.
 */
const inChosenPair = (): SpeechTask => ({ from: textPair.sl === 'auto' ? talkConfig.langMe || 'zh' : textPair.sl, to: textPair.tl });

/** The speech during one press of a microphone key. */
export class Dictation {
  private readonly capture = new AbortController();
  private readonly scope = new AbortController();
  private readonly speech: SpeechSocket;
  /**
   * Set when the socket is ready, not when words arrive, so a silent press isn't reported as a
   * broken service.
   */
  private isHeard = false;
  private final = '';
  private delivered: Delivered = async () => undefined;

  constructor(private readonly onText: (final: string, partial: string) => void, signal: AbortSignal, task = inChosenPair()) {
    this.scope.signal.addEventListener('abort', () => this.capture.abort(), { once: true });
    signal.addEventListener('abort', () => this.scope.abort(), { once: true });
    this.speech = new SpeechSocket(task, {
      onSource: (text, final) => this.take(odCleanSeg(text), final),
      onReady: () => (this.isHeard = true),
      onComplaint: (message) => toast(message || UNAVAILABLE),
    }, this.scope.signal);
  }

  /** False without access to the microphone. */
  async start(): Promise<boolean> {
    try {
      await this.listen();
      return true;
    } catch {
      // The key was released before the microphone opened. That isn't a refusal, so `scope` stays
      // alive for `finish`.
      if (this.capture.signal.aborted) return true;
      this.scope.abort();
      return false;
    }
  }

  /**
   * A reopened microphone feeds the same socket, so the text continues, and it replaces
   * `delivered`, which `finish` waits for.
   */
  private async listen(): Promise<void> {
    this.delivered = await listenToMicrophone((frame: Pcm) => this.speech.send(frame), this.capture.signal, () => {
      // A headset was disconnected, or a recording has ended: another microphone is opened.
      this.listen().catch(() => this.capture.signal.aborted || toast(LOST));
    });
  }

  /** The key is released. Resolves when the last words have come. */
  async finish(): Promise<void> {
    // The order matters: `delivered` needs an open microphone, and the socket needs a live `scope`
    // until its last texts are in.
    await this.delivered();
    this.capture.abort();
    if (!this.scope.signal.aborted) await this.speech.finish(LAST_WORDS_MS, CONNECT_MS);
    if (!this.isHeard && !this.scope.signal.aborted) toast(UNAVAILABLE);
    this.scope.abort();
  }

  /**
   * Guesses replace each other, final texts add up. After the final 明天见面吗？, the guess 下午 is
   * reported as ("明天见面吗？", "下午").
   */
  private take(text: string, final: boolean): void {
    if (final) this.final = odJoinSeg(this.final, text);
    this.onText(this.final, final ? '' : text);
  }
}
