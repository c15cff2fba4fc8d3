/*
 * Checks that a failure caused by signing out stays silent, and that toasts work again once
 * pending tasks have run.
 */
import { expect, test } from 'vitest';
import { send } from '../../net';
import { userLeaves } from '../../net/user-change';
import { toast } from './toast';

const said = () => document.getElementById('kx-toast')?.textContent;

test('requests that fail because the user signs out show no toast; the next user’s toasts are shown', async () => {
  // This request never settles by itself, so it is the sign-out that makes `send` reject.
  window.fetch = () => new Promise(() => undefined);
  toast('正在保存');
  const saved = send('PATCH', '/api/v1/kestrix/records/a').catch(async () => toast('保存失败'));
  userLeaves();
  await saved;
  expect(said()).toBe('正在保存');
  await new Promise((resolve) => setTimeout(resolve));
  toast('已保存');
  expect(said()).toBe('已保存');
});
