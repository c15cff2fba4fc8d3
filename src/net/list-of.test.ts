/*
 * Checks that `listOf` gives an empty list for non-arrays and keeps only the objects of an array.
 */
import { expect, test } from 'vitest';
import { listOf } from './list-of';

test.each<[sent: unknown, read: object[]]>([
  [null, []],
  ['x', []],
  [[null, 5, { title: '会', size: 3, more: {} }], [{ title: '会', size: 3, more: {} }]],
])('a list sent as %o is read as %o', (sent, read) => {
  expect(listOf(sent as object[])).toEqual(read);
});
