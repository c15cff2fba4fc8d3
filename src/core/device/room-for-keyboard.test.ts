/*
 * Checks in a real layout how the page and a sheet shrink when the visual viewport does, using a
 * fake viewport that the test resizes itself.
 */
import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import '../styles/index.css';
import '../ui/sheet.css';
import { $ } from '../dom';
import { makeRoomForKeyboard } from './room-for-keyboard';

const KEYBOARD_PX = 336;

test('page and sheets end above the keyboard and show the focused field; a zoomed page stays as it is', () => {
  render(
    html`<main></main>
      <div class="overlay sheet-mask" data-kx-overlay>
        <div class="sheet" style="animation: none">
          <div class="sheet-body"><p style="height: 600px"></p><textarea></textarea><p style="height: 2000px"></p></div>
        </div>
      </div>`,
    document.body,
  );
  // The test's own page is at least as high as the screen.
  document.body.style.minHeight = '0';
  // Must be in place before `makeRoomForKeyboard` runs, which reads `visualViewport` once and
  // listens to that object.
  const visible = Object.assign(new EventTarget(), { height: innerHeight, scale: 1 });
  Object.defineProperty(window, 'visualViewport', { value: visible });
  makeRoomForKeyboard();
  // Dispatching runs the listener synchronously, so the bottom edges measured next already reflect
  // the new height.
  const ends = (height: number, scale = 1) => {
    Object.assign(visible, { height, scale }).dispatchEvent(new Event('resize'));
    return ['main', '.sheet'].map((selector) => $(selector)!.getBoundingClientRect().bottom);
  };
  const above = innerHeight - KEYBOARD_PX;
  $('textarea')!.focus({ preventScroll: true });
  expect(ends(above)).toEqual([above, above]);
  expect($('.sheet')!.getBoundingClientRect().top).toBeGreaterThan(0);
  expect($('textarea')!.getBoundingClientRect().bottom).toBeLessThan(above);
  // Zoomed to 2, the same height counts as no keyboard.
  expect(ends(above, 2)).toEqual([innerHeight, innerHeight]);
  // 60 px is under the limit of 100, as with a browser toolbar.
  expect(ends(innerHeight - 60)).toEqual([innerHeight, innerHeight]);
});
