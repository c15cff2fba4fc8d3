/*
 * Follows a sideways touch with the page and opens the neighbouring recording if it went far
 * enough. start holds the gesture between the listeners and is undefined while there is none to
 * follow. The order comes from newestFirst, and slideTo animates the change.
 */
import { App, timeOf, type Visit } from '../../core';
import { scrollsSideways } from '../../core/places/tab-swipe';

const DEAD_ZONE = 8;
/**
 * Across must exceed along by this factor: 14 by 10 pixels is left to scrolling, 15 by 10 is a
 * swipe.
 */
const DOMINANCE = 1.4;
const FOLLOW = 0.42;
const TRIGGER = 60;
const EASING = 'cubic-bezier(0.4, 0, 0.2, 1)';

/** A swipe to the left opens the next older recording, a swipe to the right the next newer one. */
export function swipeBetweenRecords({ view, signal }: Visit): void {
  let start: { x: number; y: number; isAcross: boolean } | undefined;
  const shift = (touch: Touch) => touch.clientX - start!.x;

  view.addEventListener('touchstart', ({ touches, target }) => {
    const { clientX: x, clientY: y } = touches[0]!;
    const from = target as Element;
    // Sliders, text selection and scrollable areas use the same gesture.
    const isFree = touches.length === 1 && !from.closest('input, textarea') && !scrollsSideways(from, view);
    start = isFree ? { x, y, isAcross: false } : undefined;
  }, { passive: true, signal });

  view.addEventListener('touchmove', (event) => {
    if (!start) return;
    const touch = event.touches[0]!;
    const [across, along] = [Math.abs(shift(touch)), Math.abs(touch.clientY - start.y)];
    if (!start.isAcross) {
      if (Math.max(across, along) < DEAD_ZONE) return;
      // Dropping start gives up the gesture until the next touchstart, even if the finger turns
      // sideways later.
      if (across <= along * DOMINANCE) return void (start = undefined);
      start.isAcross = true;
    }
    // Keeps the page from scrolling during a swipe, which is why this listener can't be passive.
    event.preventDefault();
    view.style.translate = `${shift(touch) * FOLLOW}px`;
  }, { passive: false, signal });

  const end = (event: TouchEvent) => {
    const moved = start?.isAcross ? shift(event.changedTouches[0]!) : 0;
    start = undefined;
    const from = view.style.translate;
    view.style.translate = '';
    // A cancelled touch or a move of 60 pixels or less opens nothing, and the page springs back.
    const next = event.type === 'touchend' && Math.abs(moved) > TRIGGER ? neighbour(Math.sign(-moved)) : undefined;
    if (next) void slideTo(view, next.id, Math.sign(moved), from);
    else if (from) view.animate([{ translate: from }, {}], { duration: 220, easing: EASING });
  };
  view.addEventListener('touchend', end, { signal });
  view.addEventListener('touchcancel', end, { signal });
}

export const newestFirst = () => [...App.records].sort((one, other) => timeOf(other) - timeOf(one));

function neighbour(step: number) {
  const all = newestFirst();
  const place = all.findIndex(({ id }) => id === App.activeId);
  // Past either end the index finds nothing, so there is no neighbour.
  return place < 0 ? undefined : all[place + step];
}

async function slideTo(view: HTMLElement, id: string, side: number, from: string): Promise<void> {
  const leaving = view.animate([{ translate: from }, { translate: `${side * 55}vw`, opacity: 0.2 }], {
    duration: 180,
    easing: EASING,
    fill: 'forwards',
  });
  // The filled animation holds the old page aside until the new recording is active. Cancelled
  // earlier, the old page would jump back into view.
  await leaving.finished;
  await App.setActive(id);
  leaving.cancel();
  view.animate([{ translate: `${side * -45}vw`, opacity: 0 }, {}], { duration: 260, easing: EASING });
}
