/*
 * Checks that linesOf strips tags and leading dots, yet keeps an unclosed less-than sign.
 */
import { expect, test } from 'vitest';
import { linesOf } from './digest';

test('a digest is split into lines without markup and bullets', () => {
  expect(linesOf('· 预算<b>紧张</b><br/>\n ·· 排期 <BR >a < b\n\n第四')).toEqual(['预算紧张', '排期', 'a < b', '第四']);
  expect(linesOf(null)).toEqual([]);
});
