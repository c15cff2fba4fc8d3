/*
 * Checks which copy of the minutes is used, on records that have passed through wellFormed.
 */
import { expect, test } from 'vitest';
import { wellFormed } from '../../core/records/well-formed';
import { decisionsIn, todosIn } from './newest-minutes';

/**
 * The old entries outside the metadata reveal when those in the metadata were passed over.
 */
const record = (metadata: object) => wellFormed({ id: 'a', decisions: ['旧'], todos: [{ title: '旧' }], metadata });

test('minutes in the metadata win even when empty, and values that aren’t lists are ignored', () => {
  expect(decisionsIn(record({ decisions: [] }))).toEqual([]);
  expect(decisionsIn(record({ decisions: 'none' }))).toEqual(['旧']);
  expect(todosIn(record({ todos: ['发报价', { title: '订会议室' }] }))).toEqual([{ title: '发报价' }, { title: '订会议室' }]);
});
