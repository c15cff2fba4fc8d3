/*
 * Follows one shared capture through its life, with a fake `getUserMedia` that gives a new stream
 * for each call, so comparing streams shows who shares. The steps build on each other and can't be
 * reordered.
 */
import { expect, test, vi } from 'vitest';
import { openMicrophone } from './open-microphone';

test('all listeners share one microphone, the last one closes it, and a lost one is replaced', async () => {
  const engine = new AudioContext();
  const getUserMedia = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  getUserMedia.mockImplementation(async () => engine.createMediaStreamDestination().stream);
  const listener = () => {
    const scope = new AbortController();
    return { scope, opened: openMicrophone(scope.signal) };
  };
  const [first, second] = [listener(), listener()];
  const { stream } = await first.opened;
  expect((await second.opened).stream).toBe(stream);
  first.scope.abort();
  // Tracks are stopped in a promise callback, so a wrong stop would only show after this turn.
  await Promise.resolve();
  expect(stream.active).toBe(true);

  // Only the event is sent; the track itself stays live until the second listener leaves.
  stream.getAudioTracks()[0]!.dispatchEvent(new Event('ended'));
  const third = listener();
  expect((await third.opened).stream).not.toBe(stream);
  second.scope.abort();
  await expect.poll(() => stream.active).toBe(false);

  // A listener that leaves during the permission prompt leaves no microphone open.
  third.scope.abort();
  const hasty = listener();
  hasty.scope.abort();
  await expect(hasty.opened).rejects.toThrow();
  const late = await (getUserMedia.mock.results.at(-1)!.value as Promise<MediaStream>);
  await expect.poll(() => late.active).toBe(false);
  // One call for the first two listeners, one for the third and one for the hasty one.
  expect(getUserMedia).toHaveBeenCalledTimes(3);
  await engine.close();
});
