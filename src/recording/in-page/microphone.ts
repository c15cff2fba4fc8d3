import { fetchAhead } from '../../core';
import { openMicrophone } from '../../core/media';
import { keepRunning } from '../../core/media/keep-running';
import { within } from '../../net';

/** The amplifier's code may load slowly: the recording starts without it after this time. */
const AMPLIFIER_MS = 1500;

/** An open microphone, with an optional amplifier and a level meter. */
export class Microphone {
  private context: AudioContext | null = null;
  private analyser: AnalyserNode | null = null;
  private samples = new Float32Array(1024);
  /** The stream to record: the microphone's own, or the amplified one. */
  recorded: MediaStream;

  private constructor(
    private readonly scope: AbortController,
    /** The microphone's own stream, for other listeners. */
    readonly stream: MediaStream,
  ) {
    this.recorded = stream;
  }

  /** Rejects when the user or the system refuses. */
  static async open(): Promise<Microphone> {
    const scope = new AbortController();
    const { stream, raw } = await openMicrophone(scope.signal);
    const microphone = new Microphone(scope, stream);
    // A fault of the amplifier must not stop the recording.
    if (raw) await within(AMPLIFIER_MS, microphone.amplify()).catch((error) => console.warn('no gain stage', error));
    return microphone;
  }

  /** The present sound level, 0 to 1. */
  level(): number {
    // Created on first use, to keep the start of the recording fast.
    this.analyser ??= this.connectAnalyser();
    this.analyser.getFloatTimeDomainData(this.samples);
    return this.samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);
  }

  /** Other listeners keep the microphone open. */
  close(): void {
    this.scope.abort();
    void this.context?.close();
    this.context = null;
  }

  private connectAnalyser(): AnalyserNode {
    const context = this.context ?? this.openContext();
    const analyser = new AnalyserNode(context, { fftSize: this.samples.length });
    new MediaStreamAudioSourceNode(context, { mediaStream: this.stream }).connect(analyser);
    return analyser;
  }

  /** A call suspends the context: without a restart, the level would stand still, and an amplified recording be silent. */
  private openContext(): AudioContext {
    this.context = new AudioContext();
    keepRunning(this.context, this.scope.signal);
    return this.context;
  }

  private async amplify(): Promise<void> {
    const context = this.openContext();
    const part = await fetchAhead(() => import('./amplify'));
    this.recorded = (await part?.amplify(context, this.stream, this.scope.signal)) ?? this.stream;
  }
}
