/*
 * Checks which notes survive the pruning that listedRecordings does, and whose recordings it
 * returns.
 */
import { expect, test } from 'vitest';
import { isOwnerless, listedRecordings, nativeNote, noteNative } from './native-recordings';

test('a recording that the shell still has keeps its owner after hundreds of later ones', async () => {
  window.KestroNative = { listRecoverable: async () => ({ items: [{ id: 'owned' }, { id: 'lost' }] }) };
  noteNative('owned', { clientRef: 'a', owner: 'another' });
  noteNative('sent', { clientRef: 'b' });
  // This makes 302 notes, so the limit of 200 drops places 0 to 101, except owned, which the shell
  // still lists.
  for (let count = 0; count < 300; count++) noteNative(`later ${count}`, { clientRef: 'c' });
  expect((await listedRecordings()).map(({ id }) => id)).toEqual(['lost']);
  expect(['owned', 'lost'].map(isOwnerless)).toEqual([false, true]);
  expect(nativeNote('sent')).toBeUndefined();
});
