import { microphoneConstraints, wantsRawCapture } from '../core/media';
import { within } from '../net';
import gainStage from './gain-stage?worker&url';

/** An open microphone, with what listens to it beside the recorder. */
export class Microphone {
  private context: AudioContext | null = null;
  private analyser: AnalyserNode | null = null;
  private samples = new Float32Array(1024);

  private constructor(
    /** The microphone itself, for everybody who wants to hear it too. */
    readonly stream: MediaStream,
    /** What is to be recorded: the microphone, or its amplified sound. */
    public recorded = stream,
  ) {}

  /** Rejects when the user or the system refuses. */
  static async open(): Promise<Microphone> {
    const raw = wantsRawCapture();
    const microphone = new Microphone(await navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints(raw) }));
    // Without the gain the microphone is recorded as it is.
    if (raw) await microphone.amplify().catch((error) => console.warn('no gain stage', error));
    return microphone;
  }

  /** How loud it is at this moment, 0 to 1. */
  level(): number {
    // Built when somebody first looks, so that it never delays the start of a recording.
    this.analyser ??= this.connectAnalyser();
    this.analyser.getFloatTimeDomainData(this.samples);
    return this.samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);
  }

  close(): void {
    for (const track of this.stream.getTracks()) track.stop();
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
    // A slow line may not bring it in time: nobody talks to a recorder that hasn't begun.
    await within(1000, context.audioWorklet.addModule(gainStage));
    // A context that isn't allowed to run yet would record silence.
    await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
    if (context.state !== 'running') return;
    // A phone call or another headset stops the context, and not every browser starts it again: it would record silence.
    const goOn = () => void context.resume().catch(() => undefined);
    this.stream.getAudioTracks()[0]?.addEventListener('unmute', goOn);
    context.addEventListener('statechange', goOn);
    const destination = context.createMediaStreamDestination();
    new MediaStreamAudioSourceNode(context, { mediaStream: this.stream }).connect(new AudioWorkletNode(context, 'kx-rec-gain')).connect(destination);
    this.recorded = destination.stream;
  }
}
