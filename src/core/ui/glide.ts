const GLIDE: KeyframeAnimationOptions = { duration: 200, easing: 'ease-out' };

const mayMove = () => !matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Measuring more would lay out rows that the browser skips. */
const MOST_ROWS = 30;

/** The first rows of a list, as far as they are on the screen or above it, with their places. */
function placesOf(view: HTMLElement, rows: string): Map<Element, number> {
  const places = new Map<Element, number>();
  for (const row of [...view.querySelectorAll(rows)].slice(0, MOST_ROWS)) {
    const { top } = row.getBoundingClientRect();
    if (top > innerHeight) break;
    places.set(row, top);
  }
  return places;
}

/** Draws a list. When a row has been added or removed, the others glide to their new places, and new ones fade in. */
export function glidingRows(view: HTMLElement, rows: string, draw: () => void): void {
  const before = placesOf(view, rows);
  draw();
  const now = placesOf(view, rows);
  const hasMoved = [...now].some(([row, top]) => (before.get(row) ?? top) !== top);
  if (!hasMoved || !mayMove()) return;
  for (const [row, top] of now) {
    const from = before.get(row);
    // Not at once: another row is still leaving the place.
    if (from === undefined) row.animate({ opacity: [0, 0, 1], offset: [0, 0.7, 1] }, GLIDE);
    else if (from !== top) row.animate({ transform: [`translateY(${from - top}px)`, 'none'] }, GLIDE);
  }
}

const resizing = new WeakMap<Element, Animation>();

/** Draws new content of a sheet, which glides from its old height to the new one. */
export function glidingHeight(sheet: () => HTMLElement | null, draw: () => void): void {
  const before = sheet()?.offsetHeight;
  draw();
  const element = sheet()!;
  resizing.get(element)?.cancel();
  const { offsetHeight } = element;
  // It gets its content before it is first painted.
  const isNew = element.getAnimations().some(({ currentTime }) => !currentTime);
  if (!before || before === offsetHeight || isNew || !mayMove()) return;
  resizing.set(element, element.animate({ height: [`${before}px`, `${offsetHeight}px`] }, GLIDE));
}
