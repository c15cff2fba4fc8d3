import { afterEach, expect, test, vi } from 'vitest';
import { RecordingSession } from '../session';
import { PageCapture } from './page-capture';

afterEach(() => void vi.restoreAllMocks());

test('a recorder without sound isn’t reported as recording until sound is back', async () => {
  const engine = new AudioContext();
  const voice = new OscillatorNode(engine);
  const microphone = engine.createMediaStreamDestination();
  voice.connect(microphone);
  voice.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone.stream);
  const capture = await PageCapture.open();
  await capture.begin(new RecordingSession(capture, 'ref'), { changed: vi.fn(), heldBySystem: vi.fn() });
  expect(await capture.report()).toEqual({ state: 'recording' });

  await engine.suspend();
  const clock = vi.spyOn(performance, 'now');
  let minutes = 0;
  // Slices recorded before may still arrive.
  await expect.poll(() => {
    clock.mockReturnValue(++minutes * 60_000);
    return capture.report();
  }).toBeUndefined();
  await engine.resume();
  await expect.poll(() => capture.report(), { timeout: 5000 }).toEqual({ state: 'recording' });
  await capture.discard();
  await engine.close();
});
