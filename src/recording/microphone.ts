import { microphoneConstraints, wantsRawCapture } from '../core/media';
import gainStage from './gain-stage?worker&url';

export interface Microphone {
  /** The microphone itself, for everybody who wants to hear it too. */
  stream: MediaStream;
  /** What is to be recorded: the microphone, or its amplified sound. */
  recorded: MediaStream;
  /** How loud it is at this moment, 0 to 1. */
  level(): number;
  close(): void;
}

/** Opens the microphone; rejects when the user or the system refuses. */
export async function openMicrophone(): Promise<Microphone> {
  const raw = wantsRawCapture();
  const stream = await navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints(raw) });
  const microphone: Microphone = {
    stream,
    recorded: stream,
    level: () => 0,
    close: () => stream.getTracks().forEach((track) => track.stop()),
  };
  // Level and gain are extras: without them the microphone is recorded as it is.
  try {
    await addSoundGraph(microphone, raw);
  } catch (error) {
    console.warn('no sound graph', error);
  }
  return microphone;
}

async function addSoundGraph(microphone: Microphone, raw: boolean): Promise<void> {
  const context = new AudioContext();
  const { close } = microphone;
  microphone.close = () => {
    close();
    void context.close();
  };
  const source = context.createMediaStreamSource(microphone.stream);
  const analyser = new AnalyserNode(context, { fftSize: 1024 });
  source.connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  microphone.level = () => {
    analyser.getFloatTimeDomainData(samples);
    return samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);
  };
  if (!raw) return;

  await context.audioWorklet.addModule(gainStage);
  // A context that isn't allowed to run yet would record silence.
  await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
  if (context.state !== 'running') return;
  const destination = context.createMediaStreamDestination();
  source.connect(new AudioWorkletNode(context, 'kx-rec-gain')).connect(destination);
  microphone.recorded = destination.stream;
}
