import type { Pcm } from '../../core/media';
import { listenToMicrophone, type Delivered } from './microphone';
import { SPEECH_RATE } from './resample';
import { stayAwake } from './stay-awake';

interface TalkEvents {
  onFrame(frame: Pcm): void;
  /** A call or a headset took it away; it may be opened again. */
  onLost(): void;
  /** It is open for the first time. Only now does every browser tell a headset's name. The signal aborts when it closes for good. */
  onBegin(signal: AbortSignal): void;
}

/** The microphone of one talk, from its first words to the last, however often it is taken away meanwhile. */
export class TalkMicrophone {
  hasBegun = false;
  /** Whoever speaks is heard. */
  isOpen = false;
  /** While it was open. A phone that sleeps has heard nobody. */
  seconds = 0;
  delivered: Delivered = async () => undefined;
  private opening: Promise<void> | undefined;
  private readonly scope = new AbortController();

  constructor(private readonly events: TalkEvents, talk: AbortSignal) {
    talk.addEventListener('abort', () => this.close(), { once: true });
  }

  get signal(): AbortSignal {
    return this.scope.signal;
  }

  /** Fails when it can't be had. Whoever asks for it while it is open, or opens, has the same. */
  open(): Promise<void> {
    if (this.opening) return this.opening;
    const opening = this.listen();
    opening.catch(() => this.opening === opening && this.forget());
    return (this.opening = opening);
  }

  close(): void {
    this.scope.abort();
  }

  private async listen(): Promise<void> {
    const { events, signal } = this;
    this.delivered = await listenToMicrophone((frame) => {
      this.seconds += frame.length / SPEECH_RATE;
      events.onFrame(frame);
    }, signal, () => {
      this.forget();
      events.onLost();
    });
    this.isOpen = true;
    if (this.hasBegun) return;
    this.hasBegun = true;
    stayAwake(signal);
    events.onBegin(signal);
  }

  private forget(): void {
    this.opening = undefined;
    this.isOpen = false;
  }
}
