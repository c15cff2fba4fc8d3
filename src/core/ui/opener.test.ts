/*
 * Checks when a sheet may still open although its code arrives late. Loads are held back by
 * keeping their `resolve` functions, so that a test can tap, change place or open an overlay
 * first, then let the code arrive and see what has opened.
 */
import { expect, test, vi } from 'vitest';
import { arriveAt } from '../places/place';
import { opener } from './opener';
import { LAYER, openOverlay } from './overlay';

const settled = () => new Promise((resolve) => setTimeout(resolve));
const summaryOf = (of: string) => ({ view: 'summary', of });

// The columns after the name are the places tapped at, those visited before the code arrives, and
// the expected calls. Arriving at 'a' again changes nothing, but going to 'b' and back to 'a'
// cancels.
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
  // A dropped opening must not block the next tap.
  openFor('again');
  come!(open);
  await settled();
  expect(open).toHaveBeenLastCalledWith('again');
});

test('of taps on several controls the last one counts, and none after a sheet has opened or closed', async () => {
  const opened: string[] = [];
  const come: (() => void)[] = [];
  const [search, messages] = ['search', 'messages'].map((name) =>
    opener(() => new Promise<() => void>((resolve) => come.push(() => resolve(() => opened.push(name))))));
  const arrive = async () => {
    // Loads finish in the order of the taps, so 'search' arrives first and must still give way to
    // 'messages'.
    come.splice(0).forEach((load) => load());
    await settled();
    return opened.splice(0);
  };
  search!();
  messages!();
  expect(await arrive()).toEqual(['messages']);
  search!();
  const { close } = openOverlay({ name: 'test', layer: LAYER.sheet, label: 'test' });
  expect(await arrive()).toEqual([]);
  search!();
  close();
  expect(await arrive()).toEqual([]);
  search!();
  expect(await arrive()).toEqual(['search']);
});
