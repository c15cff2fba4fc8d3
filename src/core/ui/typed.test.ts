import { beforeEach, expect, test, vi } from 'vitest';
import { own } from '../../net/own';
import { userLeaves } from '../../net/user-change';
import { signIn } from '../../net/user.fixture';
import { on } from '../events';
import { typed } from './typed';

const NAME = 'kx_mem_typed_v1';

beforeEach(() => {
  localStorage.clear();
  signIn();
});

test('what is handed over in one window takes nothing that was written in another', () => {
  typed.set('question', '谁来讲？');
  typed.set('answer', '我');
  own.set(NAME, { question: '什么时候', answer: '我' });
  typed.forget('question', 'answer');
  expect([typed.has('question'), typed.has('answer')]).toEqual([false, false]);
  expect(own.get(NAME)).toEqual({ question: '什么时候' });
});

test('what was sent from another window is not there to be sent again, and what was written since is', () => {
  const sent = vi.fn();
  on('sent-elsewhere', sent);
  const byAnother = (before: object, now: object) => {
    localStorage.setItem(`of anna: ${NAME}`, JSON.stringify(now));
    dispatchEvent(
      new StorageEvent('storage', { key: `of anna: ${NAME}`, oldValue: JSON.stringify(before), newValue: JSON.stringify(now) }),
    );
  };
  typed.set('question', '谁来讲？');
  typed.set('answer', '我，明天');
  byAnother({ question: '谁来讲？', answer: '我' }, {});
  expect([typed.text('question'), typed.text('answer')]).toEqual(['', '我，明天']);
  expect(sent.mock.calls).toEqual([[{ key: 'question', text: '谁来讲？' }]]);
});

test('what a user was about to hand over is not kept for the next one', async () => {
  userLeaves();
  typed.set('answer', '我');
  expect(own.get(NAME)).toBeUndefined();
  await new Promise((resolve) => setTimeout(resolve));
  typed.set('answer', '你');
  expect(own.get(NAME)).toEqual({ answer: '你' });
});
