/*
 * Checks when a new text continues the last card and when it begins another.
 */
import { expect, test } from 'vitest';
import { addToCards, type Card } from './cards';

// The last case just misses the limit: 250 + 8 + 3 letters are 261, and a card stays below 260.
test.each([
  ['a short text is continued', '好。'.repeat(15), 4000, 1],
  ['after a pause a new card begins', '好。'.repeat(15), 5000, 2],
  ['a long text that ends with a sentence is complete', `${'a'.repeat(99)}.`, 100, 2],
  ['a long text is continued until its sentence ends', 'a'.repeat(100), 100, 1],
  ['a card has a maximum length', 'a'.repeat(250), 100, 2],
])('text cards of a lecture: %s', (_, before, laterMs, count) => {
  const cards: Card[] = [];
  addToCards(cards, { src: before, dst: '' }, 0, 1000);
  addToCards(cards, { src: 'and then', dst: '然后呢' }, 0, 1000 + laterMs);
  // An empty pair adds no card, even after a long pause.
  addToCards(cards, { src: '', dst: '' }, 0, 90_000);
  expect(cards).toHaveLength(count);
});
