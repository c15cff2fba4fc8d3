/*
 * Stores a talk with audio for each of two owners, forgets one owner, and checks that the other's
 * text and audio are what remains.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { forgetTalksOf, keptTalks, storeTalk } from './kept-talks';
import { UnheardCopy } from './unheard-speech';

test('a deleted account leaves neither talks nor their audio on the device', async () => {
  const speech = { at: 0, understood: { src: '', dst: '' }, languages: { from: 'zh', to: 'en' }, frames: [Int16Array.of(1)] };
  for (const owner of ['anna', 'ben']) {
    storeTalk({ id: `of ${owner}`, owner, draft: { kind: 'listen', segments: [{ src: '你好', dst: 'hello' }] } });
    // The audio is kept under the talk's id, by which `forgetTalksOf` drops it.
    await new UnheardCopy(`of ${owner}`).keep([speech]);
  }
  await forgetTalksOf('anna');
  expect(keptTalks().map(({ id }) => id)).toEqual(['of ben']);
  expect(await (await openDB('od_unheard_speech')).getAllKeys('speech')).toEqual([['of ben', 0]]);
});
