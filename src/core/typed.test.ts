/*
 * Checks that unsent words are stored without harming those of another window or reaching the next
 * user.
 */
import { expect, test } from 'vitest';
import { userLeaves } from '../net/user-change';
import { typed } from './typed';

const KEY = 'kx_mem_typed_v1';

test('what is handed over in one window takes nothing that was written in another', () => {
  typed.set('question', '谁来讲？');
  typed.set('answer', '我');
  const byAnother = JSON.stringify({ question: '什么时候', answer: '我' });
  // Changes the storage behind the module's back: the question now differs from this window's, the
  // answer doesn't. Only the answer may be removed.
  localStorage.setItem(KEY, byAnother);
  typed.forget('question', 'answer');
  expect([typed.has('question'), typed.has('answer')]).toEqual([false, false]);
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({ question: '什么时候' });
});

test('what a user was about to hand over is not kept for the next one', async () => {
  localStorage.clear();
  userLeaves();
  typed.set('answer', '我');
  expect(localStorage.getItem(KEY)).toBeNull();
  // Once a timer has run, the departure is over and words are stored again.
  await new Promise((resolve) => setTimeout(resolve));
  typed.set('answer', '你');
  expect(localStorage.getItem(KEY)).toContain('你');
});
