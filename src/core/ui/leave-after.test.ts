/*
 * Checks that focus inside a message postpones its removal, and that it leaves once the focus has
 * gone.
 */
import { expect, test } from 'vitest';
import { leaveAfter } from './leave-after';

test('a message stays as long as its button has the focus', async () => {
  const message = document.createElement('div');
  const button = document.createElement('button');
  message.append(button);
  // Not where the mouse rests.
  message.style.marginTop = '200px';
  document.body.append(message);
  button.focus();
  leaveAfter(20, message);
  // Five times the 20 ms period, so the message would be gone without the focus.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(message.isConnected).toBe(true);
  button.blur();
  await expect.poll(() => message.isConnected).toBe(false);
});
