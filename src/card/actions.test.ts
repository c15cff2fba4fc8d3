/*
 * Checks that a card's waiting files stay attributed to the user who forgot it, once another user
 * signs in and asks about the same address.
 */
import { expect, test, vi } from 'vitest';
import { $ } from '../core';
import type { InjectedBridge } from '../shell';
import { askToForget } from './actions';
import { settings } from './settings';
import { card, changeCard } from './state';

test('files on a forgotten card aren’t fetched automatically for the next user', async () => {
  const signIn = (id: string) => localStorage.setItem('kestro_user', JSON.stringify({ id }));
  window.KestroNative = { penForget: () => undefined } as unknown as InjectedBridge;
  signIn('one');
  settings.setOwner('A');
  changeCard({ paired: { address: 'A' } });
  askToForget();
  $('.kx-cfm-ok')!.click();
  // `forget` awaits two shell calls before it clears `paired`; signing in earlier would change the
  // user midway.
  await vi.waitUntil(() => !card().paired);
  signIn('two');
  expect(settings.filesOfOthers('A', ['x'])).toEqual(['x']);
});
