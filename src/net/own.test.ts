/*
 * Checks that entries in localStorage are kept apart by user, and that a copy in IndexedDB brings
 * back what localStorage loses. `own` copies in the background, so the tests poll the database
 * through `copied` before they go on. A lost write is imitated by putting back an earlier snapshot
 * of localStorage, and a page start by importing the copying code under another query, which gives
 * a module with fresh state.
 */
import { openDB } from 'idb';
import { beforeEach, expect, test, vi } from 'vitest';
import { own } from './own';
import { signIn } from './user.fixture';

/** Each import with another name is a new start of the page. */
const start = (name: string) => import(/* @vite-ignore */ `./own-copy.ts?${name}`) as Promise<typeof import('./own-copy')>;

const copied = async (key: string) => {
  // A poll may come before the first copy: the upgrade then creates the store, and `get` finds
  // nothing.
  const database = await openDB('kx_own', 1, { upgrade: (db) => void db.createObjectStore('texts') });
  const text: unknown = await database.get('texts', key);
  database.close();
  return text;
};

beforeEach(() => {
  localStorage.clear();
  signIn();
});

test('each user has entries of their own', () => {
  own.set('words', ['a']);
  own.set('words of r1', 1);
  signIn('ben');
  expect([own.get('words'), own.names()]).toEqual([undefined, []]);
  own.set('words', ['b']);
  signIn('anna');
  expect([own.get('words'), own.names('words of')]).toEqual([['a'], ['words of r1']]);
  own.set('words');
  expect(own.names()).toEqual(['words of r1']);
  localStorage.removeItem('kestro_user');
  expect(own.set('words', ['c'])).toBe(false);
});

test('entries that localStorage has lost are restored for their users, and removed ones stay removed', async () => {
  own.set('sent', 'a');
  own.set('changed', 'a');
  await vi.waitFor(async () => expect(await copied('of anna: changed')).toBe('"a"'));
  // The snapshot still has `sent` and the old `changed`, but no `newer`. Putting it back undoes
  // the three calls below in localStorage alone.
  const onDisk = { ...localStorage };
  own.set('sent');
  own.set('changed', 'b');
  own.set('newer', 'b');
  signIn('ben');
  own.set('his', 'b');
  await vi.waitFor(async () => expect(await copied('of ben: his')).toBe('"b"'));

  localStorage.clear();
  Object.assign(localStorage, onDisk);
  const second = await start('second');
  // The user changes an entry before it is restored.
  localStorage.setItem('of anna: newer', '"c"');
  second.copySoon('of anna: newer');
  await second.ownIsBack();
  expect(['sent', 'changed', 'newer'].map((name) => own.get(name))).toEqual([undefined, 'b', 'c']);
  expect(localStorage.getItem('of ben: his')).toBe('"b"');
  await vi.waitFor(async () => expect(await copied('of anna: newer')).toBe('"c"'));
});

test('entries that are newer than their copies stay when the page ends before copying them', async () => {
  own.set('words', 'a');
  await vi.waitFor(async () => expect(await copied('of anna: words')).toBe('"a"'));
  // Written past `own`, so no copy follows: the database still has "a" for `words` and nothing for
  // `others`.
  localStorage.setItem('of anna: words', '"b"');
  localStorage.setItem('of anna: others', '"b"');
  await (await start('third')).ownIsBack();
  expect([own.get('words'), own.get('others')]).toEqual(['b', 'b']);
});
