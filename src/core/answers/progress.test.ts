/*
 * Feeds lists of events through fold, starting from nothingYet, and checks the progress that comes
 * out. Where the end of a stream matters, conclude turns that progress into the final answer, or
 * into undefined if the stream broke off. The events pass through withoutNulls first, so null data
 * and null fields can be written in the tests as a service might send them.
 */
import { describe, expect, test } from 'vitest';
import type { StreamEvent } from '../../net/event-stream';
import { withoutNulls } from '../../shell/without-nulls';
import { awaitsApproval, citedIn, conclude, fold, nothingYet, saidBy } from './progress';

type Told = [name: StreamEvent['name'], data: object | null];
/** The progress after these events of a stream. */
const told = (...events: Told[]) =>
  events.map(([name, data]) => ({ name, data: withoutNulls(data) }) as StreamEvent).reduce(fold, nothingYet);

const DRAFTED = '我已起草了需要你确认的操作，请到「待确认」查看并批准。';

describe('the text of an answer at the end of its stream', () => {
  // Each row holds a title, the events and the expected text, where undefined stands for a
  // broken-off stream. An aborted run without any text gives a warning as its answer, but one with
  // half a text gives undefined, so that a caller can keep the half.
  test.each<[string, Told[], string | undefined]>([
    [
      'the final text, without earlier warnings',
      [['text_delta', { delta: '半' }], ['error', { message: '慢' }], ['final_message', { text: '全文' }]],
      '全文',
    ],
    ["the run's own final text", [['run', { run: { final_message: '结论' } }]], '结论'],
    ['nothing final: it broke off', [['text_delta', { delta: '半' }], ['status', { status: 'done' }]], undefined],
    ['waiting for approval, without a text', [['status', { status: 'awaiting_approval' }]], DRAFTED],
    [
      'an earlier turn is no answer',
      [['text_delta', { delta: '先查一下' }], ['turn_start', {}], ['status', { status: 'awaiting_approval' }]],
      DRAFTED,
    ],
    ['waiting for approval, though the work is done', [['run', { status: 'awaiting_approval' }], ['done', { status: 'done' }]], DRAFTED],
    ['aborted by the service', [['final_message', {}], ['run', { status: 'aborted' }]], '⚠️ 这次处理被中断了（负载偏高或耗时过长），请重试，或把问题说得更具体一些。'],
    ['cut off with an empty text: the half answer stays', [['text_delta', { delta: '半' }], ['final_message', {}], ['status', { status: 'aborted' }]], undefined],
    ['an empty answer', [['final_message', { text: ' ' }]], '⚠️ 没有收到回复，请重试。'],
  ])('%s', (_, events, expected) => {
    // The check of `end` lets undefined through to the comparison, as saidBy needs an answer.
    const end = conclude(told(...events));
    expect(end && saidBy(end)).toBe(expected);
  });
});

test('the text of a turn is shown until the next turn has one', () => {
  // Neither the start of a turn nor a delta without data clears the text; the first real delta of
  // the new turn replaces it.
  const first = told(['text_delta', { delta: '先查' }], ['text_delta', { delta: '一下' }], ['turn_start', {}], ['text_delta', null]);
  expect(saidBy(first)).toBe('先查一下');
  expect(saidBy(fold(first, { name: 'text_delta', data: { delta: '找到了' } }))).toBe('找到了');
});

test('null values in the events don’t break an answer', () => {
  // The nulls count as absent: the step gets the risk 'L0' and an empty output, and no path at
  // all.
  const nothingKnown = { id: '1', risk: null, output: null, artifact_path: null, sources: null };
  const run = told(['tool_call', { id: '1', name: 'search' }], ['tool_result', nothingKnown], ['final_message', { text: null }]);
  expect(run.steps).toEqual([{ id: '1', name: 'search', risk: 'L0', output: '' }]);
  expect(saidBy(conclude(run)!)).toContain('没有收到回复');
});

test('a run keeps its last reported state', () => {
  // The last event has no status, so 'error' from the one before stays, in the progress and in its
  // snapshot.
  const run = told(['run', { id: 'r', status: 'running' }], ['done', { status: 'error' }], ['done', {}]);
  expect([run.status, run.snapshot?.status]).toEqual(['error', 'error']);
});

// A wait outlasts a later 'completed' but not an 'aborted'. A listed approval counts even when the
// run says 'done', and an empty list doesn't.
test.each<[Told[], boolean]>([
  [[['status', { status: 'awaiting_approval' }], ['done', { status: 'completed' }]], true],
  [[['run', { status: 'done', pending_approvals: [{ id: '1' }] }], ['done', { status: 'done' }]], true],
  [[['status', { status: 'awaiting_approval' }], ['done', { status: 'aborted' }]], false],
  [[['run', { status: 'done', pending_approvals: [] }]], false],
])('after %o something waits for approval: %s', (events, awaits) => {
  expect(awaitsApproval(told(...events))).toBe(awaits);
});

test('results are added to their steps, and a source is cited once', () => {
  const sources = [{ id: 'r', title: '例会' }, { id: 'r', title: '例会' }, {}, null];
  // The repeated call adds no second step, and the result for the unknown id '9' adds none either.
  // Of the four sources one is left: the duplicate, the empty object and null are dropped, and so
  // is 'x', which isn't a list.
  const run = told(
    ['tool_call', { id: '1', name: 'search' }],
    ['tool_call', { id: '1', name: 'search' }],
    ['tool_result', { id: '1', risk: 'L1', output: '好', artifact_path: 'a.md', sources }],
    ['tool_result', { id: '9', sources: 'x' }],
  );
  expect(run.steps).toEqual([{ id: '1', name: 'search', risk: 'L1', output: '好', path: 'a.md' }]);
  expect(citedIn(run)).toEqual([{ id: 'r', title: '例会' }]);
});
