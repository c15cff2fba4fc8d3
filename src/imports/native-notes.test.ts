/*
 * Checks that an import of the shell stays with the user who started it. The tests set the
 * signed-in user in `localStorage` and read the owner back from `noteListed`, as though the shell
 * had just listed the import. The notes are shared through `localStorage`, so the order of
 * sign-ins, orders and lists matters within a test.
 */
import { openDB } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import type { InjectedBridge } from '../shell';
import { noteListed, noteNativeImports, noteOrder } from './native-notes';

beforeEach(() => localStorage.clear());

const signIn = (id?: string) =>
  id ? localStorage.setItem('kestro_user', JSON.stringify({ id })) : localStorage.removeItem('kestro_user');
/**
 * Ids that begin with `card` or 7 come from the card, so only these make `noteListed` ask for the
 * ledger.
 */
const listed = (...ids: string[]) => ids.map((id) => ({ id, sourceKind: /^(card|7)/.test(id) ? 'pen' : 'file' }));

test('an import belongs to the user who started it, even when another one is signed in once it is listed', async () => {
  window.KestroNative = {
    penLedger: () => ({ items: { 'R1.wav': { import_id: 'card of ann' }, 'R2.wav': { import_id: 7 }, 'R3.wav': {} } }),
  } as unknown as InjectedBridge;
  const ownerOf = async (id: string) => (await noteListed(listed(id)))[id]?.owner;
  signIn('ann');
  noteOrder('picker');
  noteOrder('card', ['R1.wav']);
  signIn();
  expect(await ownerOf('chosen')).toBe('ann');
  signIn('ben');
  expect(await ownerOf('chosen just before')).toBe('ann');
  noteOrder('card', ['R2.wav']);
  // Ben's order has replaced the note for the whole card, but the ledger leads from this id to
  // R1.wav, whose own note still names ann.
  expect(await ownerOf('card of ann')).toBe('ann');
  signIn('ann');
  expect(await ownerOf('7')).toBe('ben');
  // An import that the card's own list doesn't name.
  expect(await ownerOf('card, unheard of')).toBe('ben');
});

test('an import has an unknown owner when the notes were lost', async () => {
  signIn('ann');
  expect(await noteListed(listed('old'))).toMatchObject({ old: { owner: 'unknown' } });
});

test('an import that is missing in one list keeps its owner', async () => {
  const note = { owner: 'ann', generateSummary: false };
  noteNativeImports(['one'], note);
  await noteListed([]);
  await noteListed(listed('other'));
  expect(await noteListed(listed('one', 'other'))).toMatchObject({ one: note });
});

test('an import keeps its owner when the app is killed before the browser has written the note to the disk', async () => {
  const note = { owner: 'ann', generateSummary: false };
  noteNativeImports(['killed'], note);
  const copies = await openDB('kx_own', 1, { upgrade: (db) => void db.createObjectStore('texts') });
  await expect.poll(() => copies.get('texts', 'kx_native_imports') as Promise<unknown>).toContain('killed');
  copies.close();
  localStorage.clear();
  // The query makes the import load a second instance of the module, as a new page start would.
  const name: string = '../net/own-copy.ts?next start';
  await ((await import(/* @vite-ignore */ name)) as typeof import('../net/own-copy')).ownIsBack();
  expect(await noteListed(listed('killed'))).toMatchObject({ killed: note });
});
