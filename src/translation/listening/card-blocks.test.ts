/*
 * Checks that the cards of a long lecture keep their order and end up in few blocks.
 */
import { render } from 'lit-html';
import { expect, test } from 'vitest';
import { cardBlocks } from './card-blocks';
import './listening.css';

test('the text of a long lecture is grouped into few blocks, so that each new word is laid out quickly', () => {
  const cards = Array.from({ length: 2500 }, (_, index) => ({ pairs: [{ src: `${index}`, dst: '' }], t0: index, changedAt: 0 }));
  // The pane must be in the document, or `getComputedStyle` gives no values.
  const pane = document.body.appendChild(document.createElement('div'));
  render(cardBlocks({ cards, languages: { from: 'en', to: 'zh' } }), pane);
  expect([...pane.querySelectorAll('.src')].map(({ textContent }) => Number(textContent))).toEqual(cards.map(({ t0 }) => t0));
  const placed = [...pane.querySelectorAll('*')].filter((element) => getComputedStyle(element).contentVisibility === 'auto');
  // 2500 cards in blocks of 32 make 79 blocks.
  expect(placed.length).toBeLessThan(100);
  expect(pane.childElementCount).toBeLessThan(100);
});
