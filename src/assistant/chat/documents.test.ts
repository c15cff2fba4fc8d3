/*
 * Checks that a failed read of a document doesn't stick: texts are kept by step, so repeating the
 * question brings a new step and with it a new read.
 */
import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { streamOf, type SentEvent } from '../../core/answers/stream.fixture';
import { documentOf } from './documents';
import { generalChat } from './general-chat';

const written: SentEvent[] = [['tool_call', { id: '1', name: 'write_note' }], ['tool_result', { id: '1', artifact_path: 'a.md' }]];

test('a document that couldn’t be read is shown when its question is repeated', async () => {
  service.reset(({ url }) => (url.endsWith('chat/stream') ? streamOf(...written) : Promise.reject(new TypeError('no network'))));
  await generalChat().ask('记下来');
  const exchange = generalChat().exchanges.at(-1)!;
  // Looks up the step on each call, so that after the second try it finds that try's step. The
  // call itself also sets off the read.
  const text = () => documentOf(exchange.answer.steps[0]!, exchange.answer.steps);
  await expect.poll(text).toBeNull();
  const whole = () => streamOf(...written, ['final_message', { text: '好' }]);
  service.answer = ({ url }) => (url.endsWith('chat/stream') ? whole() : Response.json({ ok: true, data: { content: '纪要' } }));
  await generalChat().answer(exchange);
  await expect.poll(text).toBe('纪要');
});
