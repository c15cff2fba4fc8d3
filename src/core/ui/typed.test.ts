/*
 * Checks what happens to unsent texts when two windows, or two users in turn, work with the same
 * storage. The other window is imitated by writing to storage without going through `typed`, so
 * what this window shows and what is stored can differ.
 */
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

test('removing sent texts in one window keeps a text that another one has changed since', () => {
  typed.set('question', '谁来讲？');
  typed.set('answer', '我');
  // This window still shows 谁来讲？ for `question`, so `forget` drops only `answer` from storage, but
  // both texts from this window.
  own.set(NAME, { question: '什么时候', answer: '我' });
  typed.forget('question', 'answer');
  expect([typed.has('question'), typed.has('answer')]).toEqual([false, false]);
  expect(own.get(NAME)).toEqual({ question: '什么时候' });
});

test('a text that another window has sent is removed here, and one that was changed since stays', () => {
  const sent = vi.fn();
  on('sent-elsewhere', sent);
  // Browsers send `storage` events only to other windows, so the event is dispatched by hand after
  // the write.
  const byAnother = (before: object, now: object) => {
    localStorage.setItem(`of anna: ${NAME}`, JSON.stringify(now));
    dispatchEvent(
      new StorageEvent('storage', { key: `of anna: ${NAME}`, oldValue: JSON.stringify(before), newValue: JSON.stringify(now) }),
    );
  };
  typed.set('question', '谁来讲？');
  typed.set('answer', '我，明天');
  // `question` was stored as it is shown here, so its removal clears it. `answer` was stored as 我
  // but reads 我，明天 here, so it stays.
  byAnother({ question: '谁来讲？', answer: '我' }, {});
  expect([typed.text('question'), typed.text('answer')]).toEqual(['', '我，明天']);
  expect(sent.mock.calls).toEqual([[{ key: 'question', text: '谁来讲？' }]]);
});

test('a text typed while its user signs out isn’t stored for the next one', async () => {
  userLeaves();
  typed.set('answer', '我');
  expect(own.get(NAME)).toBeUndefined();
  await new Promise((resolve) => setTimeout(resolve));
  typed.set('answer', '你');
  expect(own.get(NAME)).toEqual({ answer: '你' });
});
