/** A second of a rising tone, recorded by the browser. */
export async function recordTone(mimeType?: string): Promise<Blob> {
  const context = new AudioContext();
  const tone = context.createOscillator();
  const target = context.createMediaStreamDestination();
  tone.connect(target);
  tone.start();
  // The ramp ends at second 2, after the recording, so the tone rises throughout.
  tone.frequency.linearRampToValueAtTime(2000, 2);
  const recorder = new MediaRecorder(target.stream, { mimeType });
  const slices: Blob[] = [];
  recorder.ondataavailable = ({ data }) => slices.push(data);
  recorder.start(100);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  // The recorder hands over its last slice before `stop` fires; a blob made earlier would lack the
  // end.
  await new Promise((resolve) => {
    recorder.onstop = resolve;
    recorder.stop();
  });
  await context.close();
  return new Blob(slices, { type: recorder.mimeType });
}
