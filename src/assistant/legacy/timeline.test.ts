/*
 * Checks how entriesOf turns a recorded run into entries, one result string or object per entry.
 */
import { expect, test } from 'vitest';
import { nothingYet } from '../../core/answers/progress';
import { entriesOf, type RecordedRun } from './timeline';

test('the timeline of a run has its steps with their later results, the user’s questions and the answers', () => {
  // Call 1 stays running because its result stands before the call. Call 3 is marked as pending
  // but has no open approval, so it no longer waits. The follow-up hides the tool call in its
  // turn, and the blank message is dropped.
  const snapshot: RecordedRun = {
    pending_approvals: [{ id: 'appr_2', tool_name: 'mail' }],
    turns: [
      { type: 'tool_result', tool_call_id: '1', result: { output: '早了' } },
      {
        type: 'assistant_message',
        text: '先查',
        tool_calls: [{ id: '1', name: 'search' }, { id: '2', name: 'mail' }, { id: '3', name: 'mail' }],
      },
      { type: 'tool_result', tool_call_id: '2', risk: 'L2', result: { output: '备好' }, pending_approval: true },
      { type: 'tool_result', tool_call_id: '3', risk: 'L2', result: {}, pending_approval: true },
      { type: 'assistant_message', text: '__USER_FOLLOWUP__:短一点', tool_calls: [{ id: '4', name: 'x' }] },
      { type: 'assistant_message', text: ' ' },
      { type: 'assistant_message', text: '好了' },
    ],
  };
  // The streamed text must not appear, since the recorded turns replace it.
  const told = entriesOf({ ...nothingYet, text: '旧的', snapshot }).map((entry) =>
    'step' in entry ? `${entry.step.id} ${entry.step.output ?? 'running'} ${entry.step.isPending}` : entry);
  expect(told).toEqual(['1 running false', '2 备好 true', '3  false', { asked: '短一点' }, { said: '好了' }]);
});
