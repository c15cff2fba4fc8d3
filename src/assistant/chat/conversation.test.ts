/*
 * Tests what the conversation does after an answer breaks off, with event streams made by hand in
 * place of the service. A stream without `final_message` counts as broken off, even if text or
 * steps came with it. The tests look at the exchanges kept and at the idempotency keys sent.
 */
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { exchangesNow, retry, sendChat } from './conversation';

type Event = [name: string, data: object];

/**
 * A blank line ends an event in this format, hence the two line breaks after the data.
 */
const stream = (...events: Event[]) =>
  new Response(events.map(([name, data]) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`).join(''), { headers: { 'Content-Type': 'text/event-stream' } });

const begun = (delta: string) => stream(['text_delta', { delta }]);
const lost = () => Promise.reject(new TypeError('no network'));
/**
 * The keys in the order of the requests; two equal ones mean that the service was asked the same
 * question again.
 */
const asked = () => service.to('chat/stream').map(({ headers }) => headers.get('Idempotency-Key'));

test('a retry that gets less far takes nothing away of the answer that was there', async () => {
  service.reset(() => begun('报价是十五万'));
  await sendChat('报价多少？');
  const [exchange] = exchangesNow();
  // One try brings nothing, the other two of the six characters. Together with the first they use
  // up the three tries allowed.
  for (const answer of [lost, () => begun('报价')]) {
    service.answer = answer;
    await retry(exchange!);
    expect(exchange).toMatchObject({ state: 'failed', answer: { text: '报价是十五万' } });
  }
});

test('the same words are the same question until another one is answered', async () => {
  // Just the date is faked, so real timers keep running while the answers are awaited.
  vi.useFakeTimers({ toFake: ['Date'] });
  const ask = (question: string) => {
    // A second between questions keeps them clear of the 600 ms in which a repeat is ignored as a
    // double tap.
    vi.setSystemTime(Date.now() + 1000);
    return sendChat(question);
  };
  service.reset(() => begun('还'));
  await ask('继续');
  await ask('继续');
  service.answer = () => stream(['final_message', { text: '好' }]);
  await ask('周会说了什么？');
  await ask('继续');
  // The clock has been put right.
  vi.setSystemTime(Date.now() - 3_600_000);
  // The previous question now lies 3599 seconds in the future. A signed age would be negative and
  // pass for a double tap; the fifth request shows that it doesn't.
  await ask('继续');
  vi.useRealTimers();
  const [first, again, , next] = asked();
  expect(asked()).toHaveLength(5);
  expect(again).toBe(first);
  expect(next).not.toBe(first);
});

test('a document that was lost with its answer comes with the next try', async () => {
  const written: Event[] = [['tool_call', { id: '1', name: 'write_note' }], ['tool_result', { id: '1', artifact_path: 'a.md' }]];
  service.reset(({ url }) => (url.endsWith('chat/stream') ? stream(...written) : lost()));
  await sendChat('记下来');
  const exchange = exchangesNow().at(-1)!;
  // The document is read apart from the answer, so its failure may show only after `sendChat` has
  // ended.
  await expect.poll(() => exchange.documents.get('a.md')).toBeNull();
  service.answer = ({ url }) => (url.endsWith('chat/stream') ? stream(...written, ['final_message', { text: '好' }]) : Response.json({ ok: true, data: { content: '纪要' } }));
  await retry(exchange);
  await expect.poll(() => exchange.documents.get('a.md')).toBe('纪要');
});
