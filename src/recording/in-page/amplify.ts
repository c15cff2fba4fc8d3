import { keepRunning } from '../../core/media/keep-running';
import gainStage from './gain-stage?worker&url';

/** The microphone's sound, louder; nothing while the engine isn't allowed to run. */
export async function amplify(context: AudioContext, microphone: MediaStream, signal: AbortSignal): Promise<MediaStream | undefined> {
  await context.audioWorklet.addModule(gainStage);
  // A context that isn't allowed to run yet would record silence.
  await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
  if (context.state !== 'running') return undefined;
  // One that a call has stopped would go on recording silence.
  keepRunning(context, signal);
  microphone.getAudioTracks()[0]?.addEventListener('unmute', () => void context.resume().catch(() => undefined), { signal });
  const destination = context.createMediaStreamDestination();
  new MediaStreamAudioSourceNode(context, { mediaStream: microphone }).connect(new AudioWorkletNode(context, 'kx-rec-gain')).connect(destination);
  return destination.stream;
}
