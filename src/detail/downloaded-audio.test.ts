import { expect, test, vi } from 'vitest';
import { DownloadedAudio } from './downloaded-audio';

test('whoever paused while the line broke can go on: the sound is read anew', async () => {
  const asked = vi
    .spyOn(window, 'fetch')
    .mockRejectedValueOnce(new TypeError('network'))
    .mockImplementation(async () => new Response('sound'));
  const sound = new DownloadedAudio();
  await expect(sound.from('/a')).rejects.toThrow('network');
  const url = await sound.from('/a');
  expect(await sound.from('/a')).toBe(url);
  expect(asked).toHaveBeenCalledTimes(2);
});
