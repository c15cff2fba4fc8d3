import { fetchAhead } from '../../core';
import { openMicrophone } from '../../core/media';
import { within } from '../../net';

/** A slow line may not bring the amplifier in time: nobody talks to a recorder that hasn't begun. */
const AMPLIFIER_MS = 1500;

/** An open microphone, with what listens to it beside the recorder. */
export class Microphone {
  private context: AudioContext | null = null;
  private analyser: AnalyserNode | null = null;
  private samples = new Float32Array(1024);
  /** What is to be recorded: the microphone, or its amplified sound. */
  recorded: MediaStream;

  private constructor(
    private readonly scope: AbortController,
    /** The microphone itself, for everybody who wants to hear it too. */
    readonly stream: MediaStream,
  ) {
    this.recorded = stream;
  }

  /** Rejects when the user or the system refuses. */
  static async open(): Promise<Microphone> {
    const scope = new AbortController();
    const { stream, raw } = await openMicrophone(scope.signal);
    const microphone = new Microphone(scope, stream);
    // Without the gain the microphone is recorded as it is.
    if (raw) await within(AMPLIFIER_MS, microphone.amplify()).catch((error) => console.warn('no gain stage', error));
    return microphone;
  }

  /** How loud it is at this moment, 0 to 1. */
  level(): number {
    // Built when somebody first looks, so that it never delays the start of a recording.
    this.analyser ??= this.connectAnalyser();
    this.analyser.getFloatTimeDomainData(this.samples);
    return this.samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);
  }

  /** It stays open for whoever else listens. */
  close(): void {
    this.scope.abort();
    void this.context?.close();
    this.context = null;
  }

  private connectAnalyser(): AnalyserNode {
    const analyser = new AnalyserNode((this.context ??= new AudioContext()), { fftSize: this.samples.length });
    new MediaStreamAudioSourceNode(this.context, { mediaStream: this.stream }).connect(analyser);
    return analyser;
  }

  private async amplify(): Promise<void> {
    const context = (this.context = new AudioContext());
    const part = await fetchAhead(() => import('./amplify'));
    this.recorded = (await part?.amplify(context, this.stream, this.scope.signal)) ?? this.stream;
  }
}
