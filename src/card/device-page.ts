import { html, render } from 'lit-html';
import { $, $$, on, type Visit } from '../core';
import { noteChange } from '../core/ui/double-tap';
import { keepingFocus } from '../core/ui/keeping-focus';
import { takeSearchWish } from './entry';
import { readFiles } from './files';
import { closePanesOnBack } from './panes';
import { leavePairing, search } from './pairing';
import { card, changeCard } from './state';
import { track } from './track';
import { viewOf } from './views';
import './device-page.css';

/** The one place where a card is added, watched and managed. */
export function enter({ view, signal }: Visit): void {
  const searches = takeSearchWish() && !card().paired;
  leavePairing();
  // While the card is connected, it is the reason why its recordings don't come.
  const error = card().state === 'ready' ? card().error : '';
  changeCard({ devicePane: '', error, ignoreStaleError: true, btOff: false });
  closePanesOnBack(signal);
  signal.addEventListener('abort', leavePairing, { once: true });
  track('open_device_page', { autoScan: searches });

  const controls = () => $$('[data-act]', view).map(({ dataset }) => dataset.act).join();
  let pane = '';
  const paint = () => {
    const before = controls();
    keepingFocus(view, () => render(html`<div class="kx-pen-page" data-kx-pen-page="1">${viewOf(card())(card())}</div>`, view));
    // Each pane is read from its beginning.
    if (card().devicePane !== pane) $('.phone-screen-content')!.scrollTop = 0;
    pane = card().devicePane;
    // "Disconnect" has become "connect" at the same place.
    if (controls() !== before) noteChange();
  };
  on('card-changed', whenNobodyPresses(view, paint, signal), signal);
  paint();

  if (searches) void search();
  else if (card().state === 'ready') void readFiles();
}

/** A touch becomes a click a moment after the finger has left. */
const CLICK_MS = 100;

/** What lies under a finger stays there until the finger has left: a tap means what was seen. */
function whenNobodyPresses(view: HTMLElement, paint: () => void, signal: AbortSignal): () => void {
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
