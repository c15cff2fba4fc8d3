/*
 * Runs `gather` on a fake clock with sources that answer after a set time, and records what each
 * call of `show` would put on screen.
 */
import { expect, test, vi } from 'vitest';
import { gather } from './gather';
import type { ResultKind } from './kinds';

const rows = [{ title: 'x', sub: '' }];
const kind = (heading: string, afterMs: number, answer = () => rows): ResultKind => ({
  type: heading,
  heading,
  // An error thrown in a timer callback wouldn't reject the promise by itself, so it is caught and
  // passed to `reject`.
  find: () => new Promise((resolve, reject) => setTimeout(() => { try { resolve(answer()); } catch (error) { reject(error); } }, afterMs)),
});
const refuse = () => { throw new Error(); };

test.each<[string, ResultKind[], string[]]>([
  [
    'quick replies are shown together, in the order of their headings',
    [kind('a', 90), kind('b', 10), kind('c', 20, () => [])],
    ['a b, waiting 0, failed 0'],
  ],
  [
    'results of a slow source are appended, and the search is unfinished until then',
    [kind('slow', 13_000), kind('b', 10), kind('broken', 20, refuse)],
    ['b, waiting 1, failed 1', 'b slow, waiting 0, failed 1'],
  ],
])('%s', async (_, kinds, expected) => {
  vi.useFakeTimers();
  const shown: string[] = [];
  // Each call is turned into text at once: `gather` passes the same object every time and changes
  // it, so stored references would all show the final state.
  const done = gather('x', kinds, ({ sections, waiting, failed }) =>
    shown.push(`${sections.map(({ heading }) => heading).join(' ')}, waiting ${waiting}, failed ${failed}`));
  // The async variant also lets promises settle between timers. 20 seconds cover the slowest
  // source, at 13.
  await vi.advanceTimersByTimeAsync(20_000);
  await done;
  vi.useRealTimers();
  expect(shown).toEqual(expected);
});

test('rows found on the device are shown while the service is slow, and keep their places afterwards', async () => {
  vi.useFakeTimers();
  const row = (id: string, sub: string) => ({ id, title: id, sub });
  const shown: string[] = [];
  const recordings = {
    ...kind('a', 5000, () => [row('new', ''), row('2', 'at 01:05'), row('1', '')]),
    known: () => [row('1', ''), row('2', '')],
  };
  void gather('x', [recordings], ({ sections }) =>
    shown.push(
      sections
        .flatMap(({ rows }) => rows)
        .map(({ id, sub }) => `${id}${sub}`)
        .join(),
    ),
  );
  await vi.advanceTimersByTimeAsync(9000);
  vi.useRealTimers();
  // After one second the local rows 1 and 2 appear. The reply at five seconds replaces both in
  // place and appends `new`, although it lists `new` first.
  expect(shown).toEqual(['1,2', '1,2at 01:05,new']);
});
