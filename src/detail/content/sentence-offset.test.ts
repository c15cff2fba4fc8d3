/*
 * Checks where a sentence is found in a transcript that may have been corrected.
 */
import { expect, test } from 'vitest';
import { sentenceOffset } from './sentence-offset';

const said = ['大家好。', '好，', '预算是三万元。', '好，', '散会。'];
const segments = said.map((text) => ({ text }));

// In the fourth case the words are gone, so the proportional position counts: 18 × 6 / 18 = 6.
test.each([
  ['in the original text', said.join('\n'), 3, 16],
  ['at the beginning', said.join(''), 0, 0],
  ['after a correction before it', '大家早上好。好，预算是三万元。好，散会。', 4, 17],
  ['that was itself corrected, at its likely position', '大家好。好，预算是五万元。好，散会。', 2, 6],
  ['in an empty text, at its beginning', '', 2, 0],
])('a sentence is found %s', (_, text, sentence, place) => expect(sentenceOffset(segments, sentence, text)).toBe(place));
