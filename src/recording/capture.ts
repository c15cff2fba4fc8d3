export interface Capture {
  startedAt: number;
  stop(): Promise<Blob>;
}

/** Opens the microphone and records it in one-second slices. */
export async function startCapture(): Promise<Capture> {
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
  const recorder = new MediaRecorder(microphone, { audioBitsPerSecond: 64_000 });
  const slices: Blob[] = [];
  recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && slices.push(data));
  const stopped = new Promise<void>((resolve) => recorder.addEventListener('stop', () => resolve()));
  recorder.start(1000);
  return {
    startedAt: Date.now(),
    async stop() {
      recorder.stop();
      await stopped;
      for (const track of microphone.getTracks()) track.stop();
      return new Blob(slices, { type: recorder.mimeType });
    },
  };
}
