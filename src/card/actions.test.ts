import { expect, test, vi } from 'vitest';
import { $ } from '../core';
import type { InjectedBridge } from '../shell';
import { askToForget } from './actions';
import { settings } from './settings';
import { card, changeCard } from './state';

test('what waits on a card that its user gives up never goes to the next one by itself', async () => {
  const signIn = (id: string) => localStorage.setItem('kestro_user', JSON.stringify({ id }));
  window.KestroNative = { penForget: () => undefined } as unknown as InjectedBridge;
  signIn('one');
  settings.setOwner('A');
  changeCard({ paired: { address: 'A' } });
  askToForget();
  $('.kx-cfm-ok')!.click();
  await vi.waitUntil(() => !card().paired);
  signIn('two');
  expect(settings.othersAmong('A', ['x'])).toEqual(['x']);
});
