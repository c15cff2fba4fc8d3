import { expect, test, vi } from 'vitest';
import { openMicrophone } from './open-microphone';

test('all who listen share a microphone; the last one closes it, and a lost one is opened anew', async () => {
  const engine = new AudioContext();
  const ask = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => engine.createMediaStreamDestination().stream);
  const listener = () => {
    const scope = new AbortController();
    return { scope, opened: openMicrophone(scope.signal) };
  };
  const [first, second] = [listener(), listener()];
  const { stream } = await first.opened;
  expect((await second.opened).stream).toBe(stream);
  first.scope.abort();
  await Promise.resolve();
  expect(stream.active).toBe(true);

  stream.getAudioTracks()[0]!.dispatchEvent(new Event('ended'));
  const third = listener();
  expect((await third.opened).stream).not.toBe(stream);
  second.scope.abort();
  await expect.poll(() => stream.active).toBe(false);

  // Whoever goes before the user has answered leaves none open.
  third.scope.abort();
  const hasty = listener();
  hasty.scope.abort();
  await expect(hasty.opened).rejects.toThrow();
  const late = await (ask.mock.results.at(-1)!.value as Promise<MediaStream>);
  await expect.poll(() => late.active).toBe(false);
  expect(ask).toHaveBeenCalledTimes(3);
  await engine.close();
});
