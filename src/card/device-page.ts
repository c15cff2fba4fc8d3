import { html, render } from 'lit-html';
import { $, $$, on, type Visit } from '../core';
import { noteChange } from '../core/ui/double-tap';
import { keepingFocus } from '../core/ui/keeping-focus';
import { takeSearchRequest } from './entry';
import { readFiles } from './files';
import { closePanesOnBack } from './panes';
import { leavePairing, search } from './pairing';
import { card, changeCard } from './state';
import { track } from './track';
import { viewOf } from './views';
import './device-page.css';

/** The page where a card is added and managed. */
export function enter({ view, signal }: Visit): void {
  const startsSearch = takeSearchRequest() && !card().paired;
  leavePairing();
  // The error of a connected card explains missing recordings: it stays.
  const error = card().state === 'ready' ? card().error : '';
  changeCard({ devicePane: '', error, ignoreStaleError: true, btOff: false });
  closePanesOnBack(signal);
  signal.addEventListener('abort', leavePairing, { once: true });
  track('open_device_page', { autoScan: startsSearch });

  const controls = () => $$('[data-act]', view).map(({ dataset }) => dataset.act).join();
  let pane = '';
  const paint = () => {
    const before = controls();
    keepingFocus(view, () => render(html`<div class="kx-pen-page" data-kx-pen-page="1">${viewOf(card())(card())}</div>`, view));
    // A new pane starts at its top.
    if (card().devicePane !== pane) $('.phone-screen-content')!.scrollTop = 0;
    pane = card().devicePane;
    // Another button may stand at the same place: a double tap must not press both.
    if (controls() !== before) noteChange();
  };
  on('card-changed', unlessPressed(view, paint, signal), signal);
  paint();

  if (startsSearch) void search();
  else if (card().state === 'ready') void readFiles();
}

/** The click of a touch fires a moment after the finger has left. */
const CLICK_MS = 100;

/** Delays `paint` during a press: the button under the finger must not change before its click. */
function unlessPressed(view: HTMLElement, paint: () => void, signal: AbortSignal): () => void {
  let pressed = false;
  let due = false;
  const release = () => {
    setTimeout(() => {
      pressed = false;
      if (due && !signal.aborted) paint();
      due = false;
    }, CLICK_MS);
  };
  view.addEventListener('pointerdown', () => (pressed = true), { signal });
  for (const end of ['pointerup', 'pointercancel'] as const) addEventListener(end, release, { signal });
  return () => {
    if (pressed) due = true;
    else paint();
  };
}
