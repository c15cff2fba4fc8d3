/*
 * Checks that sound recovers from an interruption: a stopped context is resumed, and a paused
 * element ends its playback.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { playElement, unlockSound } from './playback';

afterEach(() => {
  vi.useRealTimers();
  delete window.__odAC;
});

test.each(['suspended', 'interrupted'])('a touch resumes an audio context that is %s', (state) => {
  const resume = vi.fn(async () => undefined);
  // No audio node can be built on this fake context. That error comes after the resume, and
  // `unlockSound` catches it.
  window.__odAC = { state, resume } as unknown as AudioContext;
  unlockSound();
  expect(resume).toHaveBeenCalled();
});

test('a spoken translation that the system pauses, as for a phone call, counts as ended', async () => {
  const seconds = 10;
  // One byte per sample: 80,000 bytes last ten seconds, too long to end by themselves before the
  // pause.
  const size = 8000 * seconds;
  const header = Uint32Array.of(0x46464952, 36 + size, 0x45564157, 0x20746d66, 16, 0x10001, 8000, 8000, 0x80001, 0x61746164, size);
  const silence = new Blob([header, new Uint8Array(size).fill(128)], { type: 'audio/wav' });
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const played = playElement(silence, new AbortController().signal);
  // `playElement` calls `play` before it returns, so the first result already exists. Waiting for
  // it makes sure that the sound has started.
  await play.mock.results[0]!.value;
  // Only the pause may end it, not a time limit.
  vi.useFakeTimers();
  (play.mock.contexts[0] as HTMLMediaElement).pause();
  await expect(played).resolves.toBeUndefined();
});
