import { expect, test } from 'vitest';
import { $ } from '../core';
import { holdReload } from '../net';
import { clearTokens, saveTokens } from '../net/session/tokens';
import { showSignIn } from './account-end';

test('a user who has signed in again in another window isn’t asked to sign in', () => {
  holdReload('upload');
  saveTokens({ access: 'token' });
  showSignIn();
  expect($('#kx-entry-gate')).toBeNull();
  clearTokens();
  showSignIn();
  expect($('#kx-entry-gate')).not.toBeNull();
});
