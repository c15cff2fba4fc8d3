import { plugin, whenAvailable } from '../shell';
import { publish } from './app';
import { $, $$ } from './dom';
import { on } from './events';
import { activeView, navigateTo, switchView } from './navigation';
import { viewOf } from './views';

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

/** How many views the user can go back through from the entry that is shown. */
let depth = 0;
/** The first step from the first view leads nowhere: see `catchBack`. */
let isCaught = false;

function currentEntry(): Partial<NavHistoryState> | null {
  return history.state as Partial<NavHistoryState> | null;
}

function push(view: string): void {
  if (depth === 0) isCaught = false;
  depth++;
  // An inner entry on top belongs to what is left now: nobody wants to go back to it.
  if (currentEntry()?.kxNav) history.pushState({ kxNav: view, kxDepth: depth } satisfies NavHistoryState, '');
  else replace(view);
}

function replace(view: string): void {
  history.replaceState({ kxNav: view, kxDepth: depth } satisfies NavHistoryState, '');
}

/** Over the first view, "back" would leave the page before anything there could close: an entry of the same view takes that step. */
export function catchBack(): void {
  if (depth > 0 || !currentEntry()?.kxNav) return;
  push(currentEntry()!.kxNav!);
  isCaught = true;
}

/** Shows where the user was before a reload: its entry is still there, and the way to it beneath. */
export function resume(view: string): void {
  if (depth > 0) showInstead(view);
  else navigateTo(view);
}

function record(view: string, previous: string | null): void {
  if (view === previous) return;
  const parent = parentOf(view);
  if (view === 'chat') window.__kxChatReturn = '';
  if (parent && parent !== previous) push(parent);
  push(view);
}

function parentOf(view: string): string | undefined {
  return (view === 'chat' && window.__kxChatReturn) || viewOf(view)?.parent;
}

function canReturnTo(view: string): boolean {
  const description = viewOf(view);
  return description !== undefined && !description.isOver?.();
}

/** Ends the wait of `stepBack`. */
let arrived: () => void = () => undefined;

function onPop(event: PopStateEvent): void {
  const state = event.state as Partial<NavHistoryState> | null;
  const view = state?.kxNav;
  if (!view) return arrived();
  // An overlay's own entry lies on the depth of the view beneath it; that overlay closes itself.
  const leavesView = (state.kxDepth ?? depth) < depth;
  depth = state.kxDepth ?? depth;
  if (leavesView && !walk) {
    if (closeTopOverlay()) return history.forward();
    // For the user that was no step. Only a step from the first view leaves the app.
    if (view === activeView() && (depth > 0 || isCaught)) return history.back();
  }
  if (canReturnTo(view)) {
    if (view !== activeView()) switchView(view, true);
  } else if (depth > 0) {
    return history.back();
  } else {
    showInstead('rec');
  }
  arrived();
}

function showInstead(view: string): void {
  replace(view);
  switchView(view, true);
}

const MAX_STEPS = 12;

/** The way back under way. A second tap on "back" belongs to it. */
let walk: Promise<void> | null = null;

/** Goes back one level. `target` is shown when the history can't be walked; `done` runs once the view has changed. */
export function navigateBack(target = 'rec', done?: () => void): void {
  walk ??= walkBack(target).finally(() => (walk = null));
  void walk.then(done);
}

async function walkBack(target: string): Promise<void> {
  const from = activeView();
  // Several entries in a row may name the same view.
  for (let step = 0; step < MAX_STEPS; step++) {
    const entry = currentEntry();
    if (entry?.kxNav !== from || !entry?.kxDepth) break;
    await stepBack();
    if (activeView() !== from) return;
  }
  depth = Math.max(0, depth - 1);
  showInstead(target !== from && canReturnTo(target) ? target : 'rec');
}

function stepBack(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, 500);
    arrived = () => {
      clearTimeout(timer);
      resolve();
    };
    history.back();
  });
}

/** Something within the view has an entry of its own on top and closes itself. */
function leaveInnerEntry(): boolean {
  const entry = currentEntry();
  if (!entry || entry.kxNav) return false;
  history.back();
  return true;
}

function goBack(): void {
  if (leaveInnerEntry()) return;
  navigateBack(parentOf(activeView() ?? 'rec'));
}

interface ClosableOverlay extends HTMLElement {
  __kxClose?: () => void;
}

/** False when there was none. */
export function closeTopOverlay(): boolean {
  const onScreen = $$<ClosableOverlay>('[data-kx-overlay]:not([data-kx-overlay="closing"])').reverse().filter((overlay) => {
    const { width, height } = overlay.getBoundingClientRect();
    return width > 0 && height > 0 && !overlay.inert && getComputedStyle(overlay).visibility !== 'hidden';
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
  if (closeTopOverlay() || leaveInnerEntry()) return;
  const view = activeView() ?? 'rec';
  if (view !== 'rec') return viewOf(view)?.root ? navigateBack('rec') : goBack();
  void plugin('App')?.minimizeApp?.();
}

export function installBackStack(): void {
  publish({ __kxNavigateBack: navigateBack });
  // A reload keeps the entries beneath, the first of which shows the same view as the page now does.
  depth = currentEntry()?.kxDepth ?? 0;
  isCaught = depth > 0;
  replace(activeView() ?? 'rec');
  on('view-entered', ({ view, previous, returning }) => returning || record(view, previous));
  addEventListener('popstate', onPop);
  $('.kx-navback')!.addEventListener('click', goBack);
  whenAvailable(() => plugin('App')?.addListener && plugin('App'), (app) => app.addListener!('backButton', androidBack));
}
