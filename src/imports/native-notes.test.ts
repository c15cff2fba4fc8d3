import { beforeEach, expect, test } from 'vitest';
import type { InjectedBridge } from '../shell';
import { noteListed, noteNativeImports, noteOrder } from './native-notes';

beforeEach(() => localStorage.clear());

const signIn = (id?: string) => (id ? localStorage.setItem('kestro_user', JSON.stringify({ id })) : localStorage.removeItem('kestro_user'));
const listed = (...ids: string[]) => ids.map((id) => ({ id, sourceKind: id.startsWith('card') ? 'pen' : 'file' }));

test('an import is its orderer’s, whoever is signed in when the shell lists it', async () => {
  window.KestroNative = {
    penLedger: () => ({ items: { 'R1.wav': { import_id: 'card of ann' }, 'R2.wav': { import_id: 'card of ben' }, 'R3.wav': {} } }),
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
  expect(await ownerOf('card of ann')).toBe('ann');
  signIn('ann');
  expect(await ownerOf('card of ben')).toBe('ben');
  // Streamed as a whole between two looks at the card.
  expect(await ownerOf('card, unheard of')).toBe('ben');
});

test('without any notes an earlier version’s user has ordered all; once there are notes, nobody is guessed', async () => {
  signIn('ann');
  expect(await noteListed(listed('old'))).toMatchObject({ old: { owner: 'ann' } });
  expect(await noteListed(listed('old', 'new'))).toMatchObject({ old: { owner: 'ann' }, new: { owner: 'unknown' } });
});

test('an import that the shell leaves out for once stays its owner’s', async () => {
  const note = { owner: 'ann', generateSummary: false };
  noteNativeImports(['one'], note);
  await noteListed([]);
  await noteListed(listed('other'));
  expect(await noteListed(listed('one', 'other'))).toMatchObject({ one: note });
});
