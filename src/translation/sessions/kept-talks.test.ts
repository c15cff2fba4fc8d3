import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { forgetTalksOf, keptTalks, storeTalk } from './kept-talks';
import { UnheardCopy } from './unheard-speech';

takeTurnsOnDisk();

test('a deleted account leaves neither talks nor their audio on the device', async () => {
  const speech = { at: 0, understood: { src: '', dst: '' }, languages: { from: 'zh', to: 'en' }, frames: [Int16Array.of(1)] };
  for (const owner of ['anna', 'ben']) {
    storeTalk({ id: `of ${owner}`, owner, draft: { kind: 'listen', segments: [{ src: '你好', dst: 'hello' }] } });
    await new UnheardCopy(`of ${owner}`).keep([speech]);
  }
  await forgetTalksOf('anna');
  // Other tests store talks at the same time.
  const isTheirs = (id: string) => /^of (anna|ben)\b/.test(id);
  expect(keptTalks().map(({ id }) => id).filter(isTheirs)).toEqual(['of ben']);
  expect((await (await openDB('od_unheard_speech')).getAllKeys('speech')).map(String).filter(isTheirs)).toEqual(['of ben,0']);
});
