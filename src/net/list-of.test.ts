import { expect, test } from 'vitest';
import { listOf } from './list-of';

test.each<[sent: unknown, read: object[]]>([
  [null, []],
  ['x', []],
  [[null, 5, { title: '会', size: 3, more: {} }], [{ title: '会', size: 3, more: {} }]],
  [[{ title: 7, size: '12' }], [{ title: '7', size: 12 }]],
  [[{ title: { a: 1 }, size: ' ' }, { title: null, size: [3] }], [{}, {}]],
])('a list sent as %o is read as %o', (sent, read) => {
  expect(listOf(sent as { title?: string; size?: number }[], { title: '', size: 0 })).toEqual(read);
});
