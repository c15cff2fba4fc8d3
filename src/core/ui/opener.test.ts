import { expect, test, vi } from 'vitest';
import { arriveAt } from '../place';
import { opener } from './opener';

const settled = () => new Promise((resolve) => setTimeout(resolve));
const summaryOf = (of: string) => ({ view: 'summary', of });

test.each([
  ['opens for what was tapped last', ['a', 'b'], 'b', ['b']],
  ['opens over nothing else', ['a'], 'b', []],
  ['opens for whoever has come back', ['a'], 'a', ['a']],
])('what is fetched slowly %s', async (_, tapped, shown, opened) => {
  const open = vi.fn();
  let come: (part: typeof open) => void;
  const openFor = opener<[string]>(() => new Promise((resolve) => (come = resolve)));
  for (const id of tapped) {
    arriveAt(summaryOf(id));
    openFor(id);
  }
  arriveAt(summaryOf(shown));
  come!(open);
  await settled();
  expect(open.mock.calls.flat()).toEqual(opened);
  openFor('again');
  come!(open);
  await settled();
  expect(open).toHaveBeenLastCalledWith('again');
});
