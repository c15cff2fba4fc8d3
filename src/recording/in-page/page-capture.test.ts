/*
 * Runs the capture against a real MediaRecorder, fed by an oscillator in place of a microphone.
 * Silence and sleep are simulated by moving `performance.now`, by which the capture judges whether
 * slices still arrive.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { RecordingSession } from '../session';
import { PageCapture } from './page-capture';
import type { StoredSound } from './stored-sound';

afterEach(() => void vi.restoreAllMocks());

/** Stands in for a microphone. */
function hum(engine: AudioContext): MediaStream {
  const voice = new OscillatorNode(engine);
  const microphone = engine.createMediaStreamDestination();
  voice.connect(microphone);
  voice.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone.stream);
  return microphone.stream;
}

test('a recorder without sound isn’t reported as recording until sound is back', async () => {
  const engine = new AudioContext();
  hum(engine);
  const capture = await PageCapture.open();
  await capture.begin(new RecordingSession(capture, 'ref'), { changed: vi.fn(), heldBySystem: vi.fn() });
  expect(await capture.report()).toEqual({ state: 'recording' });

  await engine.suspend();
  const clock = vi.spyOn(performance, 'now');
  let minutes = 0;
  // Slices recorded before may still arrive.
  await expect.poll(() => {
    // Each try is a minute later, well past the 10 s limit. A late slice only resets the count
    // until the next try.
    clock.mockReturnValue(++minutes * 60_000);
    return capture.report();
  }).toBeUndefined();
  // The clock now stands still at its last mocked value, so the first new slice makes the silence
  // 0 s long.
  await engine.resume();
  await expect.poll(() => capture.report(), { timeout: 5000 }).toEqual({ state: 'recording' });
  await capture.discard();
  await engine.close();
});

test.each([
  ['at once', false],
  ['after one more slice', true],
])('the night that a laptop has slept isn’t recorded time when the microphone ends %s', async (_, isLate) => {
  const engine = new AudioContext();
  const [track] = hum(engine).getAudioTracks();
  const capture = await PageCapture.open();
  const session = new RecordingSession(capture, 'ref');
  await capture.begin(session, { changed: vi.fn(), heldBySystem: vi.fn() });
  const add = vi.spyOn(session.copy as StoredSound, 'add');
  // The slices before the jump set the length to which the recording must fall back.
  await vi.waitFor(() => expect(add).toHaveBeenCalledTimes(2));
  const length = session.seconds();
  const clock = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + 8 * 3_600_000);
  const recorded = new Promise<number>((resolve) => {
    // As a mock of `add` it receives the length stored with the late slice. That slice follows an
    // 8 h gap, so it must still carry the length from before.
    const end = (_?: Blob, storedSec = 0) => {
      // Dispatched by hand, because stopping a track from a script doesn't fire "ended".
      track!.dispatchEvent(new Event('ended'));
      // The page may be closed now: then the length of the last slice counts.
      resolve(Math.max(session.seconds(), storedSec));
    };
    if (isLate) add.mockImplementationOnce(end);
    else end();
  });
  expect(Math.abs((await recorded) - length)).toBeLessThan(1);
  await capture.discard();
  await engine.close();
});
