/*
 * Checks what is shown and sent on when a stream ends without a final message: its text is kept,
 * and a problem is added if the status is `aborted`.
 */
import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { streamOf } from '../../core/answers/stream.fixture';
import { chatAbout, problemOf, answerText } from './recording-chat';

const ending = (status: string) => streamOf(['text_delta', { delta: '小林' }], ['done', { status }]);

test('the text at the end of a stream is the answer, even without a final message', async () => {
  const answers = [ending('done'), ending('aborted'), ending('done')];
  service.reset(() => answers.shift()!);
  const chat = chatAbout('a');
  for (const question of ['谁来做？', '何时？', '在哪里？']) await chat.ask(question);
  const BROKEN = '出错：回答中断（点此重试）';
  expect(chat.exchanges.map((exchange) => [answerText(exchange), problemOf(exchange)])).toEqual([['小林', ''], ['小林', BROKEN], ['小林', '']]);
  // Questions have even indexes and replies odd ones. The reply that broke off is sent with its
  // problem below the text.
  const prior_messages = ['谁来做？', '小林', '何时？', `小林\n\n${BROKEN}`].map((text, index) => ({ role: index % 2 ? 'assistant' : 'user', text }));
  expect(service.calls.at(-1)!.body).toMatchObject({ record_id: 'a', prior_messages });
});
