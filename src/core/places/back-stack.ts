import { saveItem, whenUserLeaves } from '../../net';
import { App, publish } from '../app';
import { closeTopOverlay } from './close-top-overlay';
import { on } from '../events';
import { show } from './navigation';
import { entryOf, entryShown, here, isOwnEntry, isSame, placeIn, placeOf, type Place } from './place';
import { viewOf } from './views';

// Each view has an entry in the browser's history, so that the browser's back button, the shell's back key and the top bar's
// button all do the same.

declare global {
  interface Window {
    __kxNavigateBack: typeof navigateBack;
    /** The view that chat returns to, set by the control that opened it. */
    __kxChatReturn?: string;
  }
}

/** Number of entries below the shown one. */
let depth = 0;
/** True after `catchBack`: an extra entry takes the next step back from the first view. */
let isCaught = false;
/** The history entry at page load, until it is restored or the user navigates. */
let before: ReturnType<typeof entryShown> = null;

function push(place: Place): void {
  before = null;
  if (depth === 0) isCaught = false;
  depth++;
  // An overlay's entry on top is replaced: its overlay is gone.
  if (entryShown()?.kxNav) history.pushState(entryOf(place, depth), '');
  else replace(place);
}

function replace(place: Place): void {
  history.replaceState(entryOf(place, depth), '');
}

/** Adds an entry over the first view, so that "back" closes an overlay there in place of leaving the page. */
export function catchBack(): void {
  const place = placeIn(entryShown());
  if (depth > 0 || !place) return;
  push(place);
  isCaught = true;
}

/** After a reload, shows the view of this tab's history entry again. */
export function resume(): void {
  const place = placeIn(before);
  // The list isn't there yet.
  if (!before || (place && !place.of && App.records.length === 0)) return;
  before = null;
  if (place) return viewOf(place.view)?.restored && canReturnTo(place) ? showInstead(place) : undefined;
  // The entry belonged to an overlay that is gone; its view has the entry below.
  depth = 0;
  isCaught = false;
  history.back();
}

function record(previous: string | null): void {
  const place = here();
  const parent = parentOf(place.view);
  if (place.view === 'chat') window.__kxChatReturn = '';
  if (parent && parent !== previous && previous !== place.view) push(placeOf(parent));
  push(place);
  // A step back that was under way is done.
  arrived();
}

/** The target of "back" without history. */
export function parentOf(view: string): string | undefined {
  return (view === 'chat' && window.__kxChatReturn) || viewOf(view)?.parent;
}

function canReturnTo({ view, of }: Place): boolean {
  const description = viewOf(view);
  return description !== undefined && !description.isOver?.(of);
}

/** Resolves the pending `walkBack`. */
let arrived: () => void = () => undefined;

function onPop(event: PopStateEvent): void {
  const state = event.state as ReturnType<typeof entryShown>;
  const place = placeIn(state);
  if (!place) return arrived();
  // An overlay's entry has the depth of its view.
  const reached = state!.kxDepth ?? depth;
  const mayReturn = isOwnEntry(state) && canReturnTo(place);
  // Steps forward stop before a view that is over.
  if (reached > depth && !mayReturn) return history.back();
  const isLeaving = reached < depth;
  depth = reached;
  if (isLeaving && !walk && closeTopOverlay()) return history.forward();
  // Nothing has changed for the user, so go one step further. Only a step back from the first view leaves the app.
  if (isLeaving && isSame(place, here()) && (depth > 0 || (isCaught && !walk))) return history.back();
  if (mayReturn) {
    if (!isSame(place, here())) show(place, true);
    // A finger that swipes back has moved the screen already.
    if (event.hasUAVisualTransition) document.documentElement.dataset.kxMove = 'tab';
  } else if (depth > 0) {
    return history.back();
  } else {
    showInstead({ view: 'rec' });
  }
  arrived();
}

function showInstead(place: Place): void {
  replace(place);
  show(place, true);
}

/** The step back under way. A second tap on "back" joins it. */
let walk: Promise<void> | null = null;

/** Goes back one step, or to `target` without history. `done` runs after the view has changed. */
export function navigateBack(target = 'rec', done?: () => void): void {
  walk ??= walkBack(target).finally(() => (walk = null));
  void walk.then(done);
}

async function walkBack(target: string): Promise<void> {
  const from = here();
  // Browsers go back asynchronously; taps until then count as the same step.
  if (depth > 0 && placeIn(entryShown())) {
    await new Promise<void>((resolve) => {
      arrived = resolve;
      history.back();
    });
  }
  if (!isSame(from, here())) return;
  depth = Math.max(0, depth - 1);
  const other = placeOf(target);
  showInstead(target !== from.view && canReturnTo(other) ? other : { view: 'rec' });
}

export function installBackStack(): void {
  publish({ __kxNavigateBack: navigateBack });
  // The history survives a reload, so the page may begin in the middle of it.
  before = entryShown();
  depth = before?.kxDepth ?? 0;
  isCaught = depth > 0;
  replace(here());
  on('view-entered', ({ view, previous, returning, isOther }) => {
    if (isOther && !returning) record(previous);
    saveItem('kx_last_view', view);
  });
  addEventListener('popstate', onPop);
  // The next user begins with the list of recordings, also after a reload.
  whenUserLeaves(() => replace({ view: 'rec' }));
}
