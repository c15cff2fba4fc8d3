/*
 * Checks when a reading must end or stay silent. The speech request is replaced by promises that
 * the tests control, so each event strikes while a reading is still waiting for its speech.
 */
import { expect, test, vi } from 'vitest';
import { emit } from '../../core';
import { beginSound, openMicrophone } from '../../core/media';
import { readAloud } from './reading';

test.each([
  ['a recording begins to play', () => beginSound(() => undefined)],
  ['a microphone opens', () => void openMicrophone(new AbortController().signal)],
  ['its screen is left', () => emit('view-entered', { view: 'rec', previous: 'talk-text', returning: false, isOther: true })],
])('reading aloud ends, with all queued texts, when %s', async (_, act) => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => undefined));
  let isQuiet = false;
  // This request never succeeds; it only fails when its signal is aborted. The flag is set during
  // the abort itself, so it can be checked right after the event.
  vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) => new Promise((__, reject) => signal!.addEventListener('abort', () => {
    isQuiet = true;
    reject(signal!.reason);
  })));
  // The first text becomes the current reading, and the second waits behind it. Both promises must
  // resolve, or the test would hang.
  const read = [readAloud('一'), readAloud('二', { queue: true })];
  act();
  expect(isQuiet).toBe(true);
  await Promise.all(read);
  vi.unstubAllGlobals();
});

test.each([
  ['a text that nobody has tapped isn’t read', { queue: true }, 0],
  ['one for a headset is read', { queue: true, inHeadset: () => true }, 1],
  ['one that was tapped is read', {}, 1],
])('when the phone is put away while the speech is made, %s', async (_, options, times) => {
  // The page must be visible at first: `readAloud` would otherwise drop the queued text before
  // requesting its speech. It is hidden before the answer, so the later check decides.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  // A failed start counts as the end of the sound, so `read` resolves without any audio.
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValue(new Error('no sound in this test'));
  let answer = (_: Response): void => undefined;
  vi.stubGlobal('fetch', () => new Promise((resolve) => (answer = resolve)));
  const read = readAloud('一', options);
  hidden.mockReturnValue(true);
  answer(new Response('speech'));
  await read;
  expect(play).toHaveBeenCalledTimes(times);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
