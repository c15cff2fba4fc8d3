/*
 * Feeds `paragraphsOf` growing prefixes of a text, as live speech would, and checks that no letter
 * is lost and finished paragraphs stay fixed.
 */
import { expect, test } from 'vitest';
import { paragraphsOf } from './paragraphs';

test.each([
  ['sentences', '我们先回顾上周的结论，再看今天要定的三件事。'.repeat(60)],
  ['English', 'Let us look at version 2.5 first. '.repeat(60)],
  ['speech without any end', '嗯'.repeat(3000)],
])('%s: paragraphs keep every letter, and don’t change while the text grows', (_, text) => {
  let before: string[] = [];
  for (let length = 0; length <= text.length; length += 7) {
    const now = paragraphsOf(text.slice(0, length));
    expect(now.join('')).toBe(text.slice(0, length));
    // The last paragraph of the step before may still grow or be split, so it is left out.
    expect(now.slice(0, before.length - 1)).toEqual(before.slice(0, -1));
    before = now;
  }
  expect(before.length).toBeGreaterThan(3);
  // Speech without an end is cut every 600 characters: the last prefix, of 2996, gives four
  // paragraphs of 600 and one of 596.
  expect(Math.max(...before.map((paragraph) => paragraph.length))).toBeLessThanOrEqual(720);
});
