import { plugin, whenAvailable } from '../shell';
import { publish } from './app';
import { $, $$ } from './dom';
import { on } from './events';
import { activeView, navigateTo } from './navigation';
import { PARENT, ROOT_VIEWS } from './views';

// Views have a history of their own in the page's history, so that the browser's back, the shell's back key and the
// button in the top bar all walk the same road. Entries without `kxNav` belong to overlays that close themselves.

interface NavHistoryState {
  kxNav: string;
  kxDepth: number;
}

declare global {
  interface Window {
    __kxNavigateBack: typeof navigateBack;
    /** The view that chat returns to, set by the control that opened it. */
    __kxChatReturn?: string;
  }
}

let depth = 0;
let recorded = 'rec';
/** The view that a step through the history is about to show; it must not be recorded again. */
let expected: string | null = null;

export function parentOf(view: string): string | undefined {
  return (view === 'chat' && window.__kxChatReturn) || PARENT[view];
}

function record(view: string): void {
  const previous = recorded;
  recorded = view;
  if (expected === view) {
    expected = null;
    return;
  }
  expected = null;
  if (view === previous) return;
  const parent = parentOf(view);
  if (parent && parent !== previous) push(parent);
  push(view);
  if (view === 'chat') window.__kxChatReturn = '';
}

function push(view: string): void {
  history.pushState({ kxNav: view, kxDepth: ++depth } satisfies NavHistoryState, '');
}

function currentEntry(): Partial<NavHistoryState> | null {
  return history.state as Partial<NavHistoryState> | null;
}

/** Views that can't be returned to once what they showed is over (the recording screen after a recording). */
const staleWhen = new Map<string, () => boolean>();

export function skipInHistory(view: string, isStale: () => boolean): void {
  staleWhen.set(view, isStale);
}

function onPop(event: PopStateEvent): void {
  const state = event.state as Partial<NavHistoryState> | null;
  if (typeof state?.kxDepth === 'number') depth = state.kxDepth;
  const view = state?.kxNav;
  if (!view) return;
  if (staleWhen.get(view)?.()) {
    if (depth > 0) history.back();
    else showInstead('rec');
    return;
  }
  if (view === activeView()) {
    recorded = view;
    return;
  }
  expected = view;
  navigateTo(view);
}

function showInstead(view: string): void {
  history.replaceState({ kxNav: view, kxDepth: depth } satisfies NavHistoryState, '');
  expected = view;
  navigateTo(view);
}

const MAX_STEPS = 12;

/** Goes back one level. `target` is shown when the history can't be walked; `done` runs once the view has changed. */
export function navigateBack(target = 'rec', done?: () => void): void {
  void walkBack(target).then(done);
}

async function walkBack(target: string): Promise<void> {
  const from = activeView();
  for (let step = 0; step < MAX_STEPS; step++) {
    const entry = currentEntry();
    if (entry?.kxNav !== from || !(entry?.kxDepth ?? depth)) break;
    await historyStep();
    if (activeView() !== from) return;
  }
  depth = Math.max(0, depth - 1);
  showInstead(target);
}

function historyStep(): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      removeEventListener('popstate', finish);
      resolve();
    };
    const timer = setTimeout(finish, 500);
    addEventListener('popstate', finish);
    history.back();
  });
}

function goBack(): void {
  const view = activeView() ?? 'rec';
  navigateBack(parentOf(view) ?? 'rec');
}

interface ClosableOverlay extends HTMLElement {
  __kxClose?: () => void;
}

function closeTopOverlay(): boolean {
  const onScreen = $$<ClosableOverlay>('[data-kx-overlay]:not([data-kx-overlay="closing"])').reverse().filter((overlay) => {
    const { width, height } = overlay.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(overlay).visibility !== 'hidden';
  });
  for (const overlay of onScreen) {
    const control = $('[data-act="close"]', overlay);
    if (overlay.__kxClose) overlay.__kxClose();
    else if (control) control.click();
    else continue;
    return true;
  }
  return false;
}

/** The shell's back key. The app is never closed by it: a recording may be running. */
export function androidBack(): void {
  if (closeTopOverlay()) return;
  const entry = currentEntry();
  if (entry && !entry.kxNav) return history.back();
  const view = activeView() ?? 'rec';
  if (!ROOT_VIEWS.includes(view)) return goBack();
  if (view !== 'rec') return navigateBack('rec');
  void plugin('App')?.minimizeApp?.();
}

export function installBackStack(): void {
  publish({ __kxNavigateBack: navigateBack });
  recorded = activeView() ?? 'rec';
  history.replaceState({ kxNav: recorded, kxDepth: 0 } satisfies NavHistoryState, '');
  on('view-entered', ({ view }) => record(view));
  addEventListener('popstate', onPop);

  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'kx-navback';
  button.ariaLabel = '返回';
  button.textContent = '‹';
  button.addEventListener('click', goBack);
  $('.phone-topbar')!.prepend(button);

  whenAvailable(() => plugin('App')?.addListener && plugin('App'), (app) => app.addListener!('backButton', androidBack));
}
