import gainStage from './gain-stage?worker&url';

/** The amplified sound of the microphone; undefined while the browser doesn't let the audio context run. */
export async function amplify(context: AudioContext, microphone: MediaStream, signal: AbortSignal): Promise<MediaStream | undefined> {
  await context.audioWorklet.addModule(gainStage);
  // Without a user gesture the context may stay suspended, and deliver silence.
  await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
  if (context.state !== 'running') return undefined;
  microphone.getAudioTracks()[0]?.addEventListener('unmute', () => void context.resume().catch(() => undefined), { signal });
  const destination = context.createMediaStreamDestination();
  const source = new MediaStreamAudioSourceNode(context, { mediaStream: microphone });
  source.connect(new AudioWorkletNode(context, 'kx-rec-gain')).connect(destination);
  return destination.stream;
}
