import type { Pcm } from '../../core/media';
import { listenToMicrophone, type Delivered } from './microphone';
import { SPEECH_RATE } from './resample';
import { stayAwake } from './stay-awake';

interface TalkEvents {
  onFrame(frame: Pcm): void;
  /** A phone call or a headset has taken the microphone. It may be opened again. */
  onLost(): void;
  /**
   * The microphone is open for the first time; before, some browsers hide the name of a headset. The signal aborts when it
   * closes for good.
   */
  onBegin(signal: AbortSignal): void;
}

/** The microphone of one talk. It can be opened again after an interruption. */
export class TalkMicrophone {
  hasBegun = false;
  isOpen = false;
  /** The length of the captured audio. A sleeping phone captures none. */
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

  /** Fails without access to the microphone. A second call joins the first. */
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
