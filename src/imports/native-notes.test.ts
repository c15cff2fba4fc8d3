import { expect, test } from 'vitest';
import { noteListed, noteNativeImports } from './native-notes';

test('what was there before somebody signs in is the last user’s', () => {
  localStorage.clear();
  const ownersOf = (...ids: string[]) => Object.values(noteListed(ids)).map(({ owner }) => owner);
  const signIn = (id?: string) => (id ? localStorage.setItem('kestro_user', JSON.stringify({ id })) : localStorage.removeItem('kestro_user'));
  signIn('ann');
  expect(ownersOf('chosen')).toEqual(['ann']);
  signIn();
  expect(ownersOf('chosen', 'from the card')).toEqual(['ann', 'ann']);
  signIn('ben');
  expect(ownersOf('late')).toEqual(['ann', 'ann', 'ann']);
  expect(ownersOf('his own')).toEqual(['ann', 'ann', 'ann', 'ben']);
});

test('an import that the shell leaves out for once stays its owner’s', () => {
  localStorage.clear();
  const note = { owner: 'ann', generateSummary: false };
  noteNativeImports(['one'], note);
  noteListed([]);
  noteListed(['other']);
  expect(noteListed(['one', 'other'])).toEqual({ one: note, other: { generateSummary: true } });
});
