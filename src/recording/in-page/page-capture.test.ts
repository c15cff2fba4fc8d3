import { afterEach, expect, test, vi } from 'vitest';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { RecordingSession } from '../session';
import { PageCapture } from './page-capture';

takeTurnsOnDisk();

afterEach(() => void vi.restoreAllMocks());

test('a recorder that gets no more sound is not said to record, until it does', async () => {
  const engine = new AudioContext();
  const voice = new OscillatorNode(engine);
  const microphone = engine.createMediaStreamDestination();
  voice.connect(microphone);
  voice.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone.stream);
  const capture = await PageCapture.open();
  await capture.begin(new RecordingSession(capture, 'ref'), { changed: vi.fn(), heldBySystem: vi.fn() });
  expect(await capture.ask()).toEqual({ word: 'recording' });

  await engine.suspend();
  const clock = vi.spyOn(performance, 'now');
  let minutes = 0;
  // What was recorded before may still come.
  await expect.poll(() => {
    clock.mockReturnValue(++minutes * 60_000);
    return capture.ask();
  }).toBeUndefined();
  await engine.resume();
  await expect.poll(() => capture.ask(), { timeout: 5000 }).toEqual({ word: 'recording' });
  await capture.discard();
  await engine.close();
});
