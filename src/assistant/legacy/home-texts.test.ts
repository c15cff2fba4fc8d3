/*
 * Checks the summary sentence and the choice of priorities on plain data. Both functions get all
 * their input as arguments, so neither a page nor a network is needed.
 */
import { expect, test } from 'vitest';
import type { Todo } from '../../core/todos';
import { inShort, priorities, type Affairs } from './home-texts';

/**
 * Everything is empty or zero unless a case says otherwise, so each case names just what matters
 * to it.
 */
const affairs = (some: Partial<Affairs>): Affairs => ({ meetings: 0, overdue: 0, pending: 0, todos: [], documents: [], runs: 0, ...some });
const open = (count: number): Todo[] => Array.from({ length: count }, (_, index) => ({ id: String(index) }));

test.each<[Partial<Affairs>, string]>([
  [{ meetings: 12, pending: 2, todos: open(5), overdue: 1 }, '已沉淀 12 场录音，AI 整理出 2 条待确认、5 个待办；有 1 项承诺已逾期，建议先跟进。'],
  [{ todos: [...open(3), { id: 'x', status: 'done' }] }, 'AI 整理出 3 个待办。'],
  [{ overdue: 2 }, '有 2 项承诺已逾期，建议先跟进。'],
  [{ runs: 1 }, 'AI 帮你把每场录音变成可执行的待办、跟进与长期记忆。'],
])('the summary of %o', (some, sentence) => expect(inShort(affairs(some))).toBe(sentence));

test('a todo due today comes before an important one, and finished ones are left out', () => {
  const documents = [{ path: 'a', kind: 'draft_im', filename: 'a.txt' }];
  // The day is passed in, so the result doesn't depend on when the test runs.
  const texts = (...todos: Todo[]) => priorities(affairs({ todos, pending: 1, documents }), '2025-06-02').map(({ text }) => text);
  const important: Todo = { id: '1', title: '报价', risk_level: 'L2' };
  expect(texts(important, { id: '2', title: '交稿', due: '2025-06-02T09:00', owner: '小林' })).toEqual(['高风险待确认 · a.txt', '今天到期 · 交稿（小林）']);
  const ended = (['done', 'canceled', 'deleted'] as const).map((status) => ({ id: status, due: 'today', status }));
  // Index 1 skips the line about the draft, which comes first.
  expect(texts(...ended, important)[1]).toBe('重要待办 · 报价');
  expect(texts(important, { id: '2', content: '交稿', due: 'today', status: 'snoozed' })[1]).toBe('今天到期 · 交稿');
  expect(texts({ ...important, status: 'done' })).toEqual(['草稿待发 · a.txt']);
});
