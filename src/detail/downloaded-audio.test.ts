/*
 * Checks that a failed download isn't kept but a successful one is.
 */
import { expect, test, vi } from 'vitest';
import { DownloadedAudio } from './downloaded-audio';

test('a download that failed is repeated at the next start', async () => {
  const asked = vi
    .spyOn(window, 'fetch')
    .mockRejectedValueOnce(new TypeError('network'))
    .mockImplementation(async () => new Response('sound'));
  const sound = new DownloadedAudio();
  await expect(sound.from('/a')).rejects.toThrow('network');
  const url = await sound.from('/a');
  expect(await sound.from('/a')).toBe(url);
  // Three calls make two requests: the failure and its repetition. The third call reuses the
  // address.
  expect(asked).toHaveBeenCalledTimes(2);
});
