import gainStage from './gain-stage?worker&url';

/** The microphone's sound, louder; nothing while the engine isn't allowed to run. */
export async function amplify(context: AudioContext, microphone: MediaStream): Promise<MediaStream | undefined> {
  await context.audioWorklet.addModule(gainStage);
  // A context that isn't allowed to run yet would record silence.
  await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
  if (context.state !== 'running') return undefined;
  // A phone call or another headset stops the context, and not every browser starts it again: it would record silence.
  const goOn = () => void context.resume().catch(() => undefined);
  microphone.getAudioTracks()[0]?.addEventListener('unmute', goOn);
  context.addEventListener('statechange', goOn);
  const destination = context.createMediaStreamDestination();
  new MediaStreamAudioSourceNode(context, { mediaStream: microphone }).connect(new AudioWorkletNode(context, 'kx-rec-gain')).connect(destination);
  return destination.stream;
}
