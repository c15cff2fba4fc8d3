/*
 * Adds one button to the body and leaves it there, switching its `is-on` class as recordings begin
 * and end. Time and label come from the same functions as the start screen's row, so both read
 * alike.
 */
import { html, render } from 'lit-html';
import { App, icon, on } from '../core';
import { whileRecording } from './clock';
import { labelOf, lengthOf } from './record-row';

/** Shows on every other view that a recording runs; a tap opens the recording view. */
export function installStickyBar(): void {
  const bar = document.createElement('button');
  bar.id = 'kxRecSticky';
  bar.type = 'button';
  bar.addEventListener('click', () => App._switchTo('transcript'));
  const draw = (time: string, label: string) =>
    render(html`<span class="dot"></span><span class="label">${label}</span><span class="timer">${time}</span>${icon('forward')}`, bar);
  document.body.append(bar);
  // Has the form that `lengthOf` gives in the first hour, with the leading `00:` cut off.
  draw('00:00', '正在录音');
  whileRecording((session) => draw(lengthOf(session), labelOf(session)));
  on('recording-changed', ({ recording }) => bar.classList.toggle('is-on', recording));
}
