import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { dropUnheard, UnheardCopy } from './unheard-speech';

takeTurnsOnDisk();

test('what takes the place of speech that was taken back is kept, though it is as long', async () => {
  const copy = new UnheardCopy('talk');
  const segment = { at: 0, understood: { src: '', dst: '' }, languages: { from: 'zh', to: 'en' } };
  const speech = (sample: number) => [{ ...segment, frames: [Int16Array.of(sample)] }];
  await copy.keep(speech(1));
  await copy.keep(speech(2));
  const stored = await (await openDB('od_unheard_speech')).getAll('speech', IDBKeyRange.bound(['talk'], ['talk', []]));
  await dropUnheard('talk');
  expect(stored.map(({ frames }) => frames)).toEqual([[Int16Array.of(2)]]);
});
