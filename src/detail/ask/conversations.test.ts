/*
 * Checks the conversations against a service with prepared answers: which key a repeated question
 * is sent under, what counts as an answer when a stream ends, and how long a question is
 * remembered. Conversations are kept by recording id for the life of the page, so each test uses
 * an id of its own.
 */
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { patchedFetch } from '../../net/request';
import { signIn } from '../../net/user.fixture';
import { unanswered } from '../../core/service-data/unanswered';
import { noteSeen } from '../../core/answers/answer-to';
import { ask, conversationOf } from './conversations';

test('a question that broke off is asked under the same key, but the same words after another answer are a new one', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const answered = () => new Response('event: final_message\ndata: {"text":"好"}\n\n', { headers: { 'Content-Type': 'text/event-stream' } });
  // One answer for each of the five questions below: two refusals, then three streams.
  const answers = [() => new Response('', { status: 503 }), () => new Response('', { status: 503 }), answered, answered, answered];
  service.reset(() => answers.shift()!());
  const asked = async (question: string, again = false) => {
    const { exchanges } = conversationOf('a');
    // With `again`, the exchange that failed is handed over, as for a tap on its problem.
    expect(ask('a', question, again ? exchanges.find(({ problem }) => problem) : undefined)).toBe(true);
    // `ask` returns before the answer has come. The flag is cleared after success and failure
    // alike, so it is what to wait for.
    await vi.waitFor(() => expect(conversationOf('a').isAnswering).toBe(false));
    return service.calls.at(-1)!.headers.get('Idempotency-Key');
  };
  const first = await asked('继续');
  expect(await asked('继续')).toBe(first);
  await asked('谁来做？');
  // Another question has been answered since the failure, so the same words count as a new
  // question and get a new key.
  expect(await asked('继续')).not.toBe(first);
  // The failed exchange is named outright here, so its key is used although other questions came
  // in between.
  expect(await asked('继续', true)).toBe(first);
  // An exchange that is asked again leaves its old place and goes to the end. That is why 谁来做？ is
  // now first and no problem is left.
  expect(conversationOf('a').exchanges.map(({ question, problem }) => [question, problem])).toEqual([['谁来做？', undefined], ['继续', undefined], ['继续', undefined]]);
});

test('what has been said when the stream ends is the answer, though nothing calls it final', async () => {
  const ending = (status: string) => () => new Response(`event: text_delta\ndata: {"delta":"小林"}\n\nevent: done\ndata: {"status":"${status}"}\n\n`, { headers: { 'Content-Type': 'text/event-stream' } });
  const answers = [ending('done'), ending('aborted')];
  service.reset(() => answers.shift()!());
  for (const question of ['谁来做？', '何时？']) {
    ask('c', question);
    await vi.waitFor(() => expect(conversationOf('c').isAnswering).toBe(false));
  }
  // The second request carries the first question and the text that had come when its stream
  // ended.
  expect(service.calls.at(-1)!.body).toMatchObject({ prior_messages: [{ text: '谁来做？' }, { text: '小林' }] });
  // Both texts are kept, but the status `aborted` adds a problem that offers a retry.
  expect(conversationOf('c').exchanges.map(({ answer, problem }) => [answer.text, problem])).toEqual([['小林', undefined], ['小林', '出错：回答中断（点此重试）']]);
});

test('a question outlives the page until somebody has seen its answer', async () => {
  service.reset(() => new Response('event: final_message\ndata: {"text":"好"}\n\n', { headers: { 'Content-Type': 'text/event-stream' } }));
  signIn();
  ask('b', '谁来做？');
  await vi.waitFor(() => expect(conversationOf('b').isAnswering).toBe(false));
  // A complete answer alone doesn't clear the question; `noteSeen` does.
  expect(unanswered.of('b')).toHaveLength(1);
  noteSeen('b');
  expect(unanswered.of('b')).toEqual([]);
});
