import { $$, viewElement } from '../dom';
import { drawAnew, showUnread } from './navigation';
import { here } from './place';
import { viewOf } from './views';

/** A screen may draw once more a moment later. */
const GRACE_MS = 1000;

const isWaiting = (view: HTMLElement) => $$('p', view).some(({ innerText }) => innerText.trim() === '加载中…');

/**
 * Whatever goes wrong while a screen is drawn, at once or when its data have come, the window hears of it. When nothing
 * stands there afterwards, or still 加载中, the user is told so and can try again.
 */
export function watchForUnshown(): void {
  const look = () => {
    const place = here();
    // Others stand in the page itself.
    if (typeof viewOf(place.view)?.screen !== 'function') return;
    setTimeout(() => {
      const view = viewElement(place.view);
      const isShown = view.innerText.trim() !== '' && !isWaiting(view);
      if (here() === place && !isShown) showUnread(view, drawAnew, '这个页面没能显示');
    }, GRACE_MS);
  };
  // Browsers also tell of layouts that took a second round, without an error.
  addEventListener('error', ({ error }) => error && look());
  addEventListener('unhandledrejection', look);
}
