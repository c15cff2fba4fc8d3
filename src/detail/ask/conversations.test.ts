import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { patchedFetch } from '../../net/request';
import { unanswered } from '../../core/unanswered';
import { noteSeen } from '../../core/answers/answer-to';
import { ask, conversationOf } from './conversations';

test('a question that broke off is asked under the same key, but the same words after another answer are a new one', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const answered = () => new Response('event: final_message\ndata: {"text":"好"}\n\n', { headers: { 'Content-Type': 'text/event-stream' } });
  const answers = [() => new Response('', { status: 503 }), () => new Response('', { status: 503 }), answered, answered, answered];
  service.reset(() => answers.shift()!());
  const asked = async (question: string, again = false) => {
    const { exchanges } = conversationOf('a');
    expect(ask('a', question, again ? exchanges.find(({ problem }) => problem) : undefined)).toBe(true);
    await vi.waitFor(() => expect(conversationOf('a').isAnswering).toBe(false));
    return service.calls.at(-1)!.headers.get('Idempotency-Key');
  };
  const first = await asked('继续');
  expect(await asked('继续')).toBe(first);
  await asked('谁来做？');
  expect(await asked('继续')).not.toBe(first);
  expect(await asked('继续', true)).toBe(first);
  expect(conversationOf('a').exchanges.map(({ question, problem }) => [question, problem])).toEqual([['谁来做？', undefined], ['继续', undefined], ['继续', undefined]]);
});

test('a question outlives the page until somebody has seen its answer', async () => {
  service.reset(() => new Response('event: final_message\ndata: {"text":"好"}\n\n', { headers: { 'Content-Type': 'text/event-stream' } }));
  ask('b', '谁来做？');
  await vi.waitFor(() => expect(conversationOf('b').isAnswering).toBe(false));
  expect(unanswered.of('b')).toHaveLength(1);
  noteSeen('b');
  expect(unanswered.of('b')).toEqual([]);
});
