import { expect, test, vi } from 'vitest';
import { arriveAt } from '../places/place';
import { opener } from './opener';

const settled = () => new Promise((resolve) => setTimeout(resolve));
const summaryOf = (of: string) => ({ view: 'summary', of });

test.each([
  ['opens where it was tapped', ['a'], ['a'], ['a']],
  ['opens for what was tapped last', ['a', 'b'], [], ['b']],
  ['opens over nothing else', ['a'], ['b'], []],
  ['is forgotten by whoever went elsewhere and came back', ['a'], ['b', 'a'], []],
])('what is fetched slowly %s', async (_, tapped, visited, opened) => {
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
