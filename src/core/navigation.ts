import { publish } from './app';
import { $, $$ } from './dom';
import { emit } from './events';
import { ROOT_VIEWS, TITLES } from './views';

declare global {
  interface Window {
    __kxNavigateTo: typeof navigateTo;
    /** The view shown before the last switch. */
    __kxNavPrev?: string;
  }
}

export function activeView(): string | null {
  return $('.phone-view.active')?.dataset.protoState ?? null;
}

export function isDeclared(view: string): boolean {
  return $$('.phone-view').some(({ dataset }) => dataset.protoState === view);
}

/** Shows a view and starts its loader. A view that no feature has declared leaves the user where they are. */
export function navigateTo(target: string): void {
  switchView(target, false);
}

/** The one operation that changes which view is shown. */
export function switchView(target: string, returning: boolean): void {
  if (!isDeclared(target)) return;
  const previous = activeView();
  if (previous !== target) {
    if (previous) window.__kxNavPrev = previous;
    keepingPlace(previous, target, returning, () => {
      for (const view of $$('.phone-view')) view.classList.toggle('active', view.dataset.protoState === target);
      paintFrame(target);
    });
    document.documentElement.dataset.kxMove = returning ? 'back' : ROOT_VIEWS.includes(target) ? 'tab' : 'deeper';
    focusTitle();
  }
  emit('view-entered', { view: target, previous, returning });
  // What heard of it may have led on to another view.
  if (activeView() === target) load(target);
}

/** How far each view was scrolled when it was left: all views share one scroller. */
const places = new Map<string, number>();

function keepingPlace(previous: string | null, target: string, returning: boolean, change: () => void): void {
  const scroller = $('.phone-screen-content')!;
  if (previous) places.set(previous, scroller.scrollTop);
  change();
  const comesBack = returning || ROOT_VIEWS.includes(target);
  scroller.scrollTop = (comesBack && places.get(target)) || 0;
}

/** The control that had the focus went away with its view; keys and screen readers go on from the new title. */
function focusTitle(): void {
  const focused = document.activeElement;
  if (focused?.closest('.phone-screen') && focused.getClientRects().length === 0) $('.phone-topbar .title')!.focus({ preventScroll: true });
}

function paintFrame(view: string): void {
  const root = document.documentElement;
  for (const name of [...root.classList]) if (name.startsWith('kx-av-')) root.classList.remove(name);
  root.classList.add(`kx-av-${view}`);
  const deep = !ROOT_VIEWS.includes(view);
  root.classList.toggle('kx-deep', deep);

  for (const tab of $$('.phone-bottombar button')) {
    const current = tab.dataset.protoGo === view;
    tab.classList.toggle('active', current);
    if (current) tab.setAttribute('aria-current', 'page');
    else tab.removeAttribute('aria-current');
  }

  const bar = $('.phone-topbar')!;
  bar.dataset.tab = view;
  bar.classList.toggle('has-back', deep);
  const texts = TITLES[view];
  if (texts) {
    $('.title', bar)!.textContent = texts[0];
    $('.sub', bar)!.textContent = texts[1];
  }
}

const loaders = new Map<string, () => unknown>();
const loading = new Set<string>();

/**
 * Registers what a view does each time it is entered. Entering again while the loader still runs starts nothing.
 * A screen that isn't in the first bundle loads itself here with `import()`.
 */
export function whenEntered(view: string, loader: () => unknown): void {
  loaders.set(view, loader);
}

function load(view: string): void {
  const loader = loaders.get(view);
  if (!loader || loading.has(view)) return;
  loading.add(view);
  // The screens report their own failures.
  void (async () => loader())().catch(reportError).finally(() => loading.delete(view));
}

/** Any control in the frame with `data-proto-go` navigates to the view that it names. */
export function installNavigation(): void {
  publish({ __kxNavigateTo: navigateTo });
  paintFrame(activeView() ?? 'rec');
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('.proto-band [data-proto-go]');
    if (!control) return;
    event.preventDefault();
    navigateTo(control.dataset.protoGo!);
  });
}
