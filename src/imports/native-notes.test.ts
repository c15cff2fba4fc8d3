import { expect, test } from 'vitest';
import { noteListed, noteNativeImports } from './native-notes';

test('an import that the shell leaves out for once stays its owner’s', () => {
  localStorage.clear();
  const note = { owner: 'ann', generateSummary: false };
  noteNativeImports(['one'], note);
  noteListed([]);
  noteListed(['other']);
  expect(noteListed(['one', 'other'])).toEqual({ one: note, other: { generateSummary: true } });
});
