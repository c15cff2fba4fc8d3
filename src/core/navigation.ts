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

/** Shows a view and starts its loader. The one operation that changes which view is shown. */
export function navigateTo(target: string): void {
  const previous = activeView();
  if (previous && previous !== target) window.__kxNavPrev = previous;
  for (const view of $$('.phone-view')) view.classList.toggle('active', view.dataset.protoState === target);
  for (const tab of $$('.phone-bottombar button')) {
    const current = tab.dataset.protoGo === target;
    tab.classList.toggle('active', current);
    if (current) tab.setAttribute('aria-current', 'page');
    else tab.removeAttribute('aria-current');
  }
  paintFrame(target);
  emit('view-entered', { view: target, previous });
  load(target);
}

function paintFrame(view: string): void {
  const root = document.documentElement;
  for (const name of [...root.classList]) if (name.startsWith('kx-av-')) root.classList.remove(name);
  root.classList.add(`kx-av-${view}`);
  const deep = !ROOT_VIEWS.includes(view);
  root.classList.toggle('kx-deep', deep);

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
