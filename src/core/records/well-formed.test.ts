/*
 * Passes one recording with wrong types in many fields through wellFormed and compares the whole
 * result, so that a changed correction shows up.
 */
import { expect, test } from 'vitest';
import type { Recording } from './recording';
import { wellFormed } from './well-formed';

test('null values are removed from a recording, and its fields get their types; todos and segments keep their indexes', () => {
  const sent = {
    id: 'a', title: null, summary: { text: 'x' }, transcript: 12, decisions: 'x', topics: [null, '题', { name: '议' }], todos: [null, '做', { task: 5 }],
    metadata: { mindmap: null, pinned: true, decisions: [{ title: '定' }] }, segments: [null, '说', { start_sec: '3', speaker: 1 }, { start_sec: 0 }],
  };
  // The last segment's start of 0 goes because '3', now the number 3, came before it; null entries
  // become empty ones in place.
  expect(wellFormed(sent as unknown as Recording)).toEqual({
    id: 'a', summary: '', transcript: '12', topics: ['题', '议'], todos: [{ title: '' }, { title: '做' }, { task: '5', title: '5' }],
    metadata: { pinned: true, decisions: ['定'] }, segments: [{ text: '' }, { text: '说' }, { text: '', start_sec: 3, speaker: '1' }, { text: '' }],
  });
});
