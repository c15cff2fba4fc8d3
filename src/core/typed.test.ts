import { expect, test } from 'vitest';
import { typed } from './typed';

const KEY = 'kx_mem_typed_v1';

test('what is handed over in one window takes nothing that was written in another', () => {
  typed.set('question', '谁来讲？');
  typed.set('answer', '我');
  const byAnother = JSON.stringify({ question: '什么时候', answer: '我' });
  localStorage.setItem(KEY, byAnother);
  typed.forget('question', 'answer');
  expect([typed.has('question'), typed.has('answer')]).toEqual([false, false]);
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({ question: '什么时候' });
});
