/*
 * Checks the grouping and picking of choices in a sheet, and how a share token is read from an
 * address.
 */
import { afterEach, expect, test } from 'vitest';
import { $, $$ } from '../dom';
import { openChoiceSheet } from './choice-sheet';
import { shareToken } from './share-token';

afterEach(() => document.body.replaceChildren());

test('in a choice sheet, neighbouring cells share a grid; rows and titles end it', () => {
  const picked: number[] = [];
  // Opening the second sheet must close this one without a pick, so -1 never appears.
  openChoiceSheet({ title: 'replaced', items: [], onPick: () => picked.push(-1) });
  openChoiceSheet({
    title: '语言',
    items: [
      { v: 10, nm: 'a', sec: '常用' },
      { v: 11, nm: 'b' },
      { v: 12, nm: 'c', cell: true, sec: '全部' },
      { v: 13, nm: 'd', cell: true },
      { v: 14, nm: 'e', cell: true },
      { v: 15, nm: 'f' },
      { v: 16, nm: 'g', cell: true },
    ],
    onPick: (value) => picked.push(value),
  });
  const sheet = $('[data-kx-overlay="langsheet"]')!;
  expect($$('.sheet-body > *', sheet).map(({ textContent }) => textContent!.replace(/\s/g, ''))).toEqual(
    ['常用', 'a', 'b', '全部', 'cde', 'f', 'g'],
  );
  // Index 4 is the item `e` with the value 14. The sheet closes with this click, so the next one
  // picks nothing.
  $('[data-i="4"]', sheet)!.click();
  $('[data-i="1"]', sheet)!.click();
  expect(picked).toEqual([14]);
});

// An empty token in the query gives way to the one in the hash, which is decoded: `%20b` becomes '
// b'. Malformed encoding such as `%E0` yields none.
test.each([
  ['?share=a', '', 'a'],
  ['?share=', '#x&share=%20b&c', ' b'],
  ['', '#share=%E0', undefined],
  ['', '#noshare=1', undefined],
])('an address with %s%s carries the share token %s', (search, hash, token) => expect(shareToken({ search, hash })).toBe(token));
