/*
 * Runs chats against a service whose responses each test sets, and checks which requests go out
 * and what the exchanges hold afterwards. The keys in the request headers show whether the service
 * was asked the same question again or a new one. Each test uses a chat of its own, since chatOf
 * keeps chats between calls.
 */
import { service } from '../../net/service.fixture';
import { beforeEach, expect, test, vi } from 'vitest';
import { patchedFetch } from '../../net/request';
import { signIn } from '../../net/user.fixture';
import { unanswered } from '../service-data/unanswered';
import { chatOf } from './chat';
import { streamOf } from './stream.fixture';

const brokenOff = (delta: string) => streamOf(['text_delta', { delta }], ['done', { status: 'aborted' }]);
const answered = () => streamOf(['final_message', { text: '好' }]);
const lost = () => Promise.reject(new TypeError('no network'));
const unavailable = () => new Response('', { status: 503 });

/**
 * The reply is empty unless the exchange was answered, which keeps unanswered questions out of
 * prior_messages.
 */
const open = (recordId?: string) =>
  chatOf({ replyOf: ({ state, answer }) => (state === 'answered' ? answer.text : ''), problemOf: () => '中断' }, recordId);
const keys = () => service.to('chat/stream').map(({ headers }) => headers.get('Idempotency-Key'));

/** Later than a double tap. */
const later = () => vi.setSystemTime(Date.now() + 1000);

// Only Date is faked: the clock stands still until a test moves it, while promises and real timers
// go on. Vitest calls the returned function after each test.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  return () => void vi.useRealTimers();
});

test('a retry that breaks off earlier keeps the longer partial answer', async () => {
  service.reset(() => brokenOff('报价是十五万'));
  const chat = open('a');
  await chat.ask('报价多少？');
  const [exchange] = chat.exchanges;
  // The first retry brings no text and the second only 2 characters, so the 6 of the first try
  // stay.
  for (const answer of [lost, () => brokenOff('报价')]) {
    service.answer = answer;
    await chat.answer(exchange!);
    expect(exchange).toMatchObject({ state: 'unanswered', answer: { text: '报价是十五万' } });
  }
});

test('an unanswered question asked again keeps its key, until another question is answered', async () => {
  const chat = open('b');
  const ask = (question: string) => {
    later();
    return chat.ask(question);
  };
  service.reset(() => brokenOff('还'));
  await ask('继续');
  await ask('继续');
  service.answer = answered;
  await ask('周会说了什么？');
  await ask('继续');
  // The phone's clock is set back.
  vi.setSystemTime(Date.now() - 3_600_000);
  await ask('继续');
  // The second request repeats the first key. The fourth has a new one, because the answer about
  // the meeting came in between. The fifth goes out although the clock is an hour back: the age
  // counts as an absolute value, so it isn't taken for a double tap.
  const [first, again, , next] = keys();
  expect(keys()).toHaveLength(5);
  expect(again).toBe(first);
  expect(next).not.toBe(first);
});

test('the retry button of a failed question uses its first key, and moves the question to the end of the chat', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const answers = [unavailable, unavailable, answered, answered, answered];
  service.reset(() => answers.shift()!());
  const chat = open('c');
  for (const question of ['继续', '继续', '谁来做？', '继续']) {
    later();
    await chat.ask(question);
  }
  await chat.answerLast(chat.exchanges.find(({ state }) => state === 'unanswered')!);
  const [first, again, , other, byButton] = keys();
  expect([again, byButton]).toEqual([first, first]);
  expect(other).not.toBe(first);
  // The third question was answered, so the typed repeat became a new exchange. The button then
  // moved the old exchange, with its first key, behind it.
  expect(chat.exchanges.map(({ key, question, state }) => [question, state, key === first])).toEqual([
    ['谁来做？', 'answered', false],
    ['继续', 'answered', false],
    ['继续', 'answered', true],
  ]);
});

test('a question tapped twice is asked once; the next one carries the earlier exchanges, in the order of their answers', async () => {
  let answerLate = (_: Response) => {};
  const late = new Promise<Response>((resolve) => (answerLate = resolve));
  const answers = [late, answered(), answered()];
  service.reset(() => answers.shift()!);
  const chat = open();
  const first = chat.ask('谁负责报价？');
  later();
  // A second has passed, more than a double tap, but the first answer is still pending.
  expect(chat.ask('谁负责报价？')).toBeUndefined();
  await chat.ask('什么时候交？');
  // This one is already answered; it is refused because the clock hasn't moved since it was asked.
  expect(chat.ask('什么时候交？')).toBeUndefined();
  answerLate(streamOf(['final_message', { text: '小林' }]));
  await first;
  await chat.ask('在哪里？');
  const [, , last] = service.to('chat/stream');
  expect(last!.body).toMatchObject({ prior_messages: [{ text: '什么时候交？' }, { text: '好' }, { text: '谁负责报价？' }, { text: '小林' }] });
});

test('a question is stored until the user has seen its answer', async () => {
  service.reset(answered);
  signIn();
  const chat = open('d');
  await chat.ask('谁来做？');
  expect(unanswered.of('d')).toHaveLength(1);
  chat.noteSeen();
  expect(unanswered.of('d')).toEqual([]);
});
