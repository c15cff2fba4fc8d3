import { App } from '../app';
import { $ } from '../dom';
import { activeView } from './navigation';

// A horizontal swipe leads to the neighbouring tab. The listeners are passive, so the browser keeps scrolling. Elements with
// a horizontal gesture of their own stop the event.

const ORDER = ['rec', 'agent', 'memory', 'me'];
const OWN_GESTURE = '.kx7-card, .kx7-stack-host, .kx7-graph-svg-wrap, .phone-summary, .phone-recbtn, input, textarea, audio';
const DEAD_ZONE = 14;
const DOMINANCE = 1.6;
const TRIGGER = 80;

interface Swipe {
  x: number;
  y: number;
  locked: boolean;
}

export function scrollsSideways(from: Element, within: Element): boolean {
  for (let element: Element | null = from; element && element !== within; element = element.parentElement) {
    if (element.scrollWidth > element.clientWidth && /auto|scroll/.test(getComputedStyle(element).overflowX)) return true;
  }
  return false;
}

export function installTabSwipe(): void {
  const content = $('.phone-screen-content')!;
  let swipe: Swipe | null = null;

  const start = (event: TouchEvent) => {
    swipe = null;
    const target = event.target as Element;
    if (event.touches.length > 1 || App.recording) return;
    if (target.closest(OWN_GESTURE) || scrollsSideways(target, content)) return;
    const { clientX: x, clientY: y } = event.touches[0]!;
    swipe = { x, y, locked: false };
  };

  const move = (event: TouchEvent) => {
    if (!swipe || swipe.locked) return;
    const { clientX, clientY } = event.touches[0]!;
    const across = Math.abs(clientX - swipe.x);
    const along = Math.abs(clientY - swipe.y);
    if (Math.max(across, along) < DEAD_ZONE) return;
    // A gesture that begins as scrolling never becomes a swipe.
    if (across > DOMINANCE * along) swipe.locked = true;
    else swipe = null;
  };

  const end = (event: TouchEvent) => {
    // Browsers may drop the last move events, so the distance is taken from `touchend`.
    const distance = swipe?.locked ? event.changedTouches[0]!.clientX - swipe.x : 0;
    swipe = null;
    const from = ORDER.indexOf(activeView() ?? '');
    if (Math.abs(distance) < TRIGGER || from < 0) return;
    const next = ORDER[from + (distance < 0 ? 1 : -1)];
    if (next) App._switchTo(next);
  };

  content.addEventListener('touchstart', start, { passive: true });
  content.addEventListener('touchmove', move, { passive: true });
  content.addEventListener('touchend', end, { passive: true });
  content.addEventListener('touchcancel', () => (swipe = null), { passive: true });
}
