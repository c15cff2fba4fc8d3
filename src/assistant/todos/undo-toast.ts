import { html, render } from 'lit-html';
import { announce, latest, on } from '../../core';
import { viewOf } from '../../core/places/views';
import { leaveAfter } from '../../core/ui/leave-after';
import { ignoreTaps } from '../../core/ui/steady-taps';
import { whenUserLeaves } from '../../net';
import { keepFromRenewal } from '../../net/unrepeatable';
import './todos.css';

const SHOWN_MS = 5000;

let remove: () => void = () => undefined;
whenUserLeaves(() => void nextUndo());
// The toast would lie on the keys of a conversation, or on the button that sends a mail; above minutes, it would seem to be about
// their todos. This also ends an offer whose answer is still to come.
on('view-entered', ({ view }) => (viewOf(view)?.talking || view === 'confirm' || view === 'summary') && nextUndo());
keepFromRenewal(() => document.querySelector('.od-undo') !== null);

const newest = latest();

/**
 * Begins an action, and returns the way to offer its undoing. Only the last one that the user has begun can be undone: an
 * earlier toast goes at once, and the result shows none, and returns false, when another action has begun since.
 */
export function nextUndo(): (...offer: Parameters<typeof undoToast>) => boolean {
  remove();
  const isNewest = newest.begin();
  return (...offer) => {
    if (isNewest()) undoToast(...offer);
    return isNewest();
  };
}

/** A toast with a button that undoes the action. A new one replaces the one before. */
export function undoToast(text: string, undo: () => unknown): void {
  remove();
  const element = document.createElement('div');
  element.className = 'od-undo';
  element.dataset.kxOverlay = 'od-undo';
  remove = leaveAfter(SHOWN_MS, element);
  const take = () => {
    remove();
    undo();
  };
  document.body.append(element);
  // The toast appears over a list: ignore a tap that was meant for a row below.
  ignoreTaps(element);
  render(html`<span>${text}</span><button type="button" data-od-undo @click=${take}>撤销</button>`, element);
  announce(text);
}
