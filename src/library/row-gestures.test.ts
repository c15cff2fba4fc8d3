import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import { $, define } from '../core';
import { followFingers } from './row-gestures';

test('a pull refreshes the list even if the row under the finger disappears', () => {
  let refreshed = 0;
  define({ loadList: async () => void refreshed++ });
  render(html`<div class="phone-rec-list"><div class="kx-rl-ov"><div class="kx-rl-row"></div></div></div>`, document.body);
  followFingers();
  const row = $('.kx-rl-row')!;
  const touch = (type: string, clientY: number) =>
    row.dispatchEvent(new TouchEvent(type, { bubbles: true, touches: [new Touch({ identifier: 1, target: row, clientX: 50, clientY })] }));
  touch('touchstart', 100);
  touch('touchmove', 180);
  expect($('.kx-rl-ov')!.classList).toContain('pulling');
  row.remove();
  touch('touchend', 180);
  expect($('.kx-rl-ov')!.classList).not.toContain('pulling');
  expect(refreshed).toBe(1);
});
