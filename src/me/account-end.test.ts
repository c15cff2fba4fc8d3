/*
 * Checks that a failed account deletion stays readable for a while, and that the sign-in form
 * opens once, and only without a stored token.
 */
import { expect, test, vi } from 'vitest';
import { $, $$ } from '../core';
import { holdReload, KestroAuth, mayReload, ServiceError } from '../net';
import { clearTokens, saveTokens } from '../net/session/tokens';
import { deleteAccount, showSignIn } from './account-end';

test('the reason why an account wasn’t deleted can be read before an ended session reloads the page', async () => {
  vi.useFakeTimers();
  vi.spyOn(KestroAuth, 'deleteAccount').mockRejectedValue(new ServiceError('请先登录', 401, 'REFUSED'));
  const ended = deleteAccount();
  $('.kx-cfm-ok')!.click();
  await ended;
  expect($('#kx-toast')!.textContent).toBe('请先登录');
  // `deleteAccount` resolves before the 700 ms timer that lifts its hold on reloads, so the hold
  // still stands here.
  expect(mayReload()).toBe(false);
  vi.runAllTimers();
  expect(mayReload()).toBe(true);
  vi.useRealTimers();
});

test('a user who has signed in again in another window isn’t asked to sign in; after several ends of the session, one form asks', () => {
  // This hold isn't released in the test, so `showSignIn` must open the form instead of reloading.
  holdReload('upload');
  saveTokens({ access: 'token' });
  showSignIn();
  expect($('#kx-entry-gate')).toBeNull();
  clearTokens();
  showSignIn();
  showSignIn();
  expect($$('#kx-entry-gate')).toHaveLength(1);
});
