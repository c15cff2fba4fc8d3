/*
 * Checks how a text is split around its search matches.
 */
import { expect, test } from 'vitest';
import { splitAtMatches } from './marked-text';

test('search matches are found in the text itself, not in its escaped form', () => {
  expect(splitAtMatches('R&D 与 r&d', 'R&D')).toEqual(['', 'R&D', ' 与 ', 'r&d', '']);
  expect(splitAtMatches('R&D', 'amp')).toEqual(['R&D']);
  // Unescaped, `+ (` would be an invalid pattern and throw.
  expect(splitAtMatches('C++ (新)', '+ (')).toEqual(['C+', '+ (', '新)']);
});
