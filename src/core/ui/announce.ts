import { userIsLeaving } from '../../net';

/** Then those who read through the page don't come upon it any more. */
const SAID_MS = 5000;
const LOOK_MS = 200;

/** Closed: whoever looks for a text in the page finds it only where it is shown. */
const region = document.getElementById('kx-said')?.attachShadow({ mode: 'closed' });

let waiting: HTMLElement[] = [];

/**
 * Tells something once to whoever listens to the page. Nothing else does: a screen reader reads a live region around a
 * growing text from its beginning, again and again.
 */
export function announce(text: string, lang = ''): void {
  if (!text || userIsLeaving()) return;
  const line = document.createElement('p');
  line.lang = lang;
  line.textContent = text;
  if (waiting.push(line) === 1) tell();
}

function tell(): void {
  // Who holds a key to speak would have the reader's words taken for theirs.
  if (document.querySelector('[data-hears]')) return void setTimeout(tell, LOOK_MS);
  const told = waiting;
  waiting = [];
  region?.append(...told);
  setTimeout(() => told.forEach((line) => line.remove()), SAID_MS);
}
