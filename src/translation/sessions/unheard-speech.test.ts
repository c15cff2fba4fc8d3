/*
 * Keeps two versions of one segment's audio, each a single frame long, and checks that the later
 * one is stored: comparing lengths alone would miss the change.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { dropUnheard, UnheardCopy } from './unheard-speech';

test('stored speech is replaced by later speech of the same length', async () => {
  const copy = new UnheardCopy('talk');
  const segment = { at: 0, understood: { src: '', dst: '' }, languages: { from: 'zh', to: 'en' } };
  const speech = (sample: number) => [{ ...segment, frames: [Int16Array.of(sample)] }];
  await copy.keep(speech(1));
  await copy.keep(speech(2));
  // In IndexedDB an array sorts after any number, so `['talk', []]` lies above every key of this
  // talk.
  const stored = await (await openDB('od_unheard_speech')).getAll('speech', IDBKeyRange.bound(['talk'], ['talk', []]));
  await dropUnheard('talk');
  expect(stored.map(({ frames }) => frames)).toEqual([[Int16Array.of(2)]]);
});
