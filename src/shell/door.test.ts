/*
 * Puts small fake shells behind one door. Its lookup reads `given` at each use, so assigning that
 * variable swaps the shell. The table sends `ask` and then `tell` to the same shell, and the last
 * test checks `now`.
 */
import { expect, test, vi } from 'vitest';
import { door } from './door';

interface Phone {
  buzz?(ms: number): unknown;
  level?(): { peak: number | null } | null;
}

const phone = door<Phone>(() => given);
let given: Phone | undefined;

test.each<[string, Phone | undefined, unknown]>([
  ['no shell', undefined, undefined],
  ['a shell without the operation', {}, undefined],
  ['a value in place of a promise', { buzz: () => true }, true],
  ['null', { buzz: async () => null }, undefined],
  ['null fields', { buzz: async () => ({ id: 7, name: null }) }, { id: 7 }],
  ['an exception', { buzz: () => { throw new Error('busy'); } }, 'busy'],
  ['a rejection', { buzz: () => Promise.reject(new Error('busy')) }, 'busy'],
])('%s: who asks gets a promise, who tells is never stopped', async (_, shell, answer) => {
  given = shell;
  // A rejection is turned into its message, so "busy" as the answer means that `ask` rejected. A
  // thrown error arrives the same way, because `ask` is async.
  expect(await phone.ask('buzz', 10).catch((error: Error) => error.message)).toEqual(answer);
  const unhandled = vi.fn();
  addEventListener('unhandledrejection', unhandled);
  phone.tell('buzz', 10);
  // Unhandled rejections are reported only after the pending promise callbacks, so a timer must
  // pass before the check.
  await new Promise((resolve) => setTimeout(resolve));
  expect(unhandled).not.toHaveBeenCalled();
});

test('a native object is called as a method, and an immediate answer may fail too', () => {
  // Called without its object, `level` would return null and `now` undefined. As a method it
  // returns `{ peak: null }`, which becomes `{}`.
  given = { level(this: unknown) { return this === given ? { peak: null } : null; } };
  expect(phone.now('level')).toEqual({});
  given.level = () => { throw new Error('no microphone'); };
  expect(phone.now('level')).toBeUndefined();
});
