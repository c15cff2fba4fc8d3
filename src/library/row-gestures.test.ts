import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import { $, define } from '../core';
import { followFingers } from './row-gestures';

/** Draws a list with one row. The returned function touches an element in it. */
function drawList() {
  const page = document.createElement('main');
  document.body.replaceChildren(page);
  render(html`<div class="phone-rec-list"><div class="kx-rl-ov open"><div class="kx-rl-row">
    <div class="kx-rl-face">会议<button data-act="rec-retry">重试</button><button data-note-act="todo">转待办</button></div>
  </div></div></div>`, page);
  followFingers();
  return (target: HTMLElement, type: string, clientX: number, clientY: number) =>
    target.dispatchEvent(new TouchEvent(type, {
      bubbles: true,
      cancelable: true,
      touches: [new Touch({ identifier: 1, target, clientX, clientY })],
    }));
}

test('a pull refreshes the list even if the row under the finger disappears', () => {
  let refreshed = 0;
  define({ loadList: async () => void refreshed++ });
  const touch = drawList();
  const row = $('.kx-rl-row')!;
  touch(row, 'touchstart', 50, 100);
  touch(row, 'touchmove', 50, 180);
  expect($('.kx-rl-ov')!.classList).toContain('pulling');
  row.remove();
  touch(row, 'touchend', 50, 180);
  expect($('.kx-rl-ov')!.classList).not.toContain('pulling');
  expect(refreshed).toBe(1);
});

test.each([
  ['on a row', '.kx-rl-face', 0, true],
  ['on a row, downwards at first', '.kx-rl-face', 12, false],
  ['on a button', '[data-act]', 0, false],
  ['on a button of a note', '[data-note-act]', 0, false],
])('the page, which would switch to the next tab, never sees a swipe that begins %s', (_, place, down, opens) => {
  const touch = drawList();
  let seen = 0;
  $('main')!.addEventListener('touchmove', () => seen++);
  const target = $(place)!;
  touch(target, 'touchstart', 300, 100);
  touch(target, 'touchmove', 290, 100 + down);
  touch(target, 'touchmove', 150, 100 + down);
  touch(target, 'touchend', 150, 100 + down);
  expect(seen).toBe(0);
  expect($('.kx-rl-row')!.matches('.open')).toBe(opens);
});

test.each([
  ['runs its action', false, 1],
  ['does nothing while it is disabled', true, 0],
])('a tap on a button of an open row %s', (_, disabled, clicks) => {
  const touch = drawList();
  $('.kx-rl-row')!.classList.add('open');
  const button = $<HTMLButtonElement>('[data-act]')!;
  button.disabled = disabled;
  let clicked = 0;
  button.addEventListener('click', () => clicked++);
  touch(button, 'touchstart', 300, 100);
  touch(button, 'touchend', 300, 100);
  expect(clicked).toBe(clicks);
});
