import { render } from 'lit-html';
import { $, viewElement } from '../dom';
import { unread } from '../ui/state';
import { drawAnew } from './navigation';
import { here } from './place';
import { viewOf } from './views';

/** Time for a screen to draw after an error. */
const GRACE_MS = 1000;

/**
 * Offers a retry when an uncaught error has left the shown screen empty or at the placeholder of `awaited`. Errors while
 * drawing reach the window, both at once and after data has been read.
 */
export function watchForUnshown(): void {
  const look = () => {
    const place = here();
    // Views without a fetched screen are part of the page's markup.
    if (typeof viewOf(place.view)?.screen !== 'function') return;
    setTimeout(() => {
      const view = viewElement(place.view);
      const isShown = view.innerText.trim() !== '' && !$('[data-awaited]', view);
      if (here() === place && !isShown) render(unread(drawAnew, '这个页面没能显示'), view);
    }, GRACE_MS);
  };
  // ResizeObserver loop warnings are error events without an error.
  addEventListener('error', ({ error }) => error && look());
  addEventListener('unhandledrejection', look);
}
