import { expect, test } from 'vitest';
import { addToCards, type Card } from './cards';

test.each([
  ['a short piece goes on', '好。'.repeat(15), 4000, 1],
  ['after a pause a new card begins', '好。'.repeat(15), 5000, 2],
  ['a long sentence that has ended is left alone', `${'a'.repeat(99)}.`, 100, 2],
  ['a long sentence goes on until it ends', 'a'.repeat(100), 100, 1],
  ['no card grows without end', 'a'.repeat(250), 100, 2],
])('text cards of a lecture: %s', (_, before, laterMs, count) => {
  const cards: Card[] = [];
  addToCards(cards, { src: before, dst: '' }, 0, 1000);
  addToCards(cards, { src: 'and then', dst: '然后呢' }, 0, 1000 + laterMs);
  addToCards(cards, { src: '', dst: '' }, 0, 90_000);
  expect(cards).toHaveLength(count);
});
