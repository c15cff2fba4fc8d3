import { expect, test } from 'vitest';
import type { Recording } from '../../core';
import { decisionsIn, todosIn } from './newest-minutes';

const record = (metadata: object) => ({ id: 'a', decisions: ['旧'], todos: ['旧'], metadata }) as Recording;

test('minutes in the metadata win even when empty, and values that aren’t lists are ignored', () => {
  expect(decisionsIn(record({ decisions: [] }))).toEqual([]);
  expect(decisionsIn(record({ decisions: 'none' }))).toEqual(['旧']);
  expect(todosIn(record({ todos: [null, '发报价', { title: '订会议室' }] }))).toEqual([{ title: '发报价' }, { title: '订会议室' }]);
});
