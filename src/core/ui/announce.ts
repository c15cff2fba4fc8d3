import { html, render, type TemplateResult } from 'lit-html';
import { userIsLeaving } from '../../net';

/** Announced lines are removed after this time, so that readers moving through the page don't find them. */
const SAID_MS = 5000;
const LOOK_MS = 200;

/** A closed shadow root, so that searches of the page's text don't find announcements. */
const region = document.getElementById('kx-said')?.attachShadow({ mode: 'closed' });

const waiting: TemplateResult[] = [];

/**
 * Announces a text once to screen readers. The page has no other live region for changing content, because readers would
 * read growing text from the beginning each time.
 */
export function announce(text: string, lang = 'zh'): void {
  if (text && !userIsLeaving() && waiting.push(html`<p lang=${lang}>${text}</p>`) === 1) setTimeout(tell, LOOK_MS);
}

function tell(): void {
  // Waits while the microphone listens, which would record the reader's voice, and while a modal is open, because iPhones
  // announce nothing outside it.
  if (document.querySelector('[data-hears], [aria-modal=true]')) return void setTimeout(tell, LOOK_MS);
  // One at a time: lines that are added together reach some screen readers in another order.
  const line = document.createElement('div');
  render(waiting.shift(), line);
  region?.append(line);
  setTimeout(() => line.remove(), SAID_MS);
  if (waiting.length > 0) setTimeout(tell, LOOK_MS);
}
