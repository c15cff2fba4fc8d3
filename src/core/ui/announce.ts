import { userIsLeaving } from '../../net';

/** Then those who read through the page don't come upon it any more. */
const SAID_MS = 5000;
const LOOK_MS = 200;

/** Closed: whoever looks for a text in the page finds it only where it is shown. */
const region = document.getElementById('kx-said')?.attachShadow({ mode: 'closed' });

/** Added one by one, lines of the same moment reach some screen readers in another order. */
const group = () => document.createElement('div');
let waiting = group();

/**
 * Tells something once to whoever listens to the page. Nothing else does: a screen reader reads a live region around a
 * growing text from its beginning, again and again.
 */
export function announce(text: string, lang = ''): void {
  if (!text || userIsLeaving()) return;
  const line = document.createElement('p');
  line.lang = lang;
  line.textContent = text;
  waiting.append(line);
  if (waiting.childElementCount === 1) setTimeout(tell, LOOK_MS);
}

function tell(): void {
  // Who holds a key to speak would have the reader's words taken for theirs. Readers of iPhones hear nothing from outside of a modal.
  if (document.querySelector('[data-hears], [aria-modal=true]')) return void setTimeout(tell, LOOK_MS);
  const told = waiting;
  waiting = group();
  region?.append(told);
  setTimeout(() => told.remove(), SAID_MS);
}
