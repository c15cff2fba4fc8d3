import { expect, test, vi } from 'vitest';
import { arriveAt } from '../places/place';
import { opener } from './opener';

const settled = () => new Promise((resolve) => setTimeout(resolve));
const summaryOf = (of: string) => ({ view: 'summary', of });

test.each([
  ['opens where it was tapped', ['a'], ['a'], ['a']],
  ['opens for the last tap', ['a', 'b'], [], ['b']],
  ['doesn’t open over another place', ['a'], ['b'], []],
  ['doesn’t open after the user has left and come back', ['a'], ['b', 'a'], []],
])('a sheet whose code loads slowly %s', async (_, tapped, visited, opened) => {
  const open = vi.fn();
  let come: (part: typeof open) => void;
  const openFor = opener<[string]>(() => new Promise((resolve) => (come = resolve)));
  for (const id of tapped) {
    arriveAt(summaryOf(id));
    openFor(id);
  }
  for (const id of visited) arriveAt(summaryOf(id));
  come!(open);
  await settled();
  expect(open.mock.calls.flat()).toEqual(opened);
  openFor('again');
  come!(open);
  await settled();
  expect(open).toHaveBeenLastCalledWith('again');
});
