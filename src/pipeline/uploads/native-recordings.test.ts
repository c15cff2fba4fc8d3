import { expect, test } from 'vitest';
import { isOwnerless, listedRecordings, nativeNote, noteNative } from './native-recordings';

test('what the shell still has stays its owner’s, however much was recorded since', async () => {
  window.KestroNative = { listRecoverable: async () => ({ items: [{ id: 'hers' }, { id: 'lost' }] }) };
  noteNative('hers', { clientRef: 'a', owner: 'she' });
  noteNative('sent', { clientRef: 'b' });
  for (let count = 0; count < 300; count++) noteNative(`later ${count}`, { clientRef: 'c' });
  expect((await listedRecordings()).map(({ id }) => id)).toEqual(['lost']);
  expect(['hers', 'lost'].map(isOwnerless)).toEqual([false, true]);
  expect(nativeNote('sent')).toBeUndefined();
});
