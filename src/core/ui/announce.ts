import { html, render, type TemplateResult } from 'lit-html';
import { userIsLeaving } from '../../net';

/** Then those who read through the page don't come upon it any more. */
const SAID_MS = 5000;
const LOOK_MS = 200;

/** Closed: whoever looks for a text in the page finds it only where it is shown. */
const region = document.getElementById('kx-said')?.attachShadow({ mode: 'closed' });

let waiting: TemplateResult[] = [];

/**
 * Tells something once to whoever listens to the page. Nothing else does: a screen reader reads a live region around a
 * growing text from its beginning, again and again.
 */
export function announce(text: string, lang = 'zh'): void {
  if (text && !userIsLeaving() && waiting.push(html`<p lang=${lang}>${text}</p>`) === 1) setTimeout(tell, LOOK_MS);
}

function tell(): void {
  // Who holds a key to speak would have the reader's words taken for theirs. Readers of iPhones hear nothing from outside of a modal.
  if (document.querySelector('[data-hears], [aria-modal=true]')) return void setTimeout(tell, LOOK_MS);
  // Added one by one, lines of the same moment reach some screen readers in another order.
  const lines = document.createElement('div');
  render(waiting, lines);
  waiting = [];
  region?.append(lines);
  setTimeout(() => lines.remove(), SAID_MS);
}
