import { saveItem, whenUserLeaves } from '../../net';
import { App, publish } from '../app';
import { closeTopOverlay } from './close-top-overlay';
import { on } from '../events';
import { show } from './navigation';
import { entryOf, entryShown, here, isOwnEntry, isSame, placeIn, placeOf, type Place } from './place';
import { viewOf } from './views';

// Views have a history of their own in the page's history, so that the browser's back, the shell's back key and the
// button in the top bar all walk the same road.

declare global {
  interface Window {
    __kxNavigateBack: typeof navigateBack;
    /** The view that chat returns to, set by the control that opened it. */
    __kxChatReturn?: string;
  }
}

/** How many places the user can go back through from the entry that is shown. */
let depth = 0;
/** The first step from the first view leads nowhere: see `catchBack`. */
let isCaught = false;
/** What the shown entry held when the page was loaded, until the user is there again or has gone elsewhere. */
let before: ReturnType<typeof entryShown> = null;

function push(place: Place): void {
  before = null;
  if (depth === 0) isCaught = false;
  depth++;
  // An inner entry on top belongs to what is left now: nobody wants to go back to it.
  if (entryShown()?.kxNav) history.pushState(entryOf(place, depth), '');
  else replace(place);
}

function replace(place: Place): void {
  history.replaceState(entryOf(place, depth), '');
}

/** Over the first view, "back" would leave the page before anything there could close: an entry of the same view takes that step. */
export function catchBack(): void {
  const place = placeIn(entryShown());
  if (depth > 0 || !place) return;
  push(place);
  isCaught = true;
}

/** Shows what this tab showed before the page was loaded again: its entry is still there, and the way to it beneath. */
export function resume(): void {
  const place = placeIn(before);
  // Nothing to show there yet.
  if (!before || (place && !place.of && App.records.length === 0)) return;
  before = null;
  if (place) return viewOf(place.view)?.restored && canReturnTo(place) ? showInstead(place) : undefined;
  // The overlay that this entry belonged to is gone; what it lay over has the entry beneath.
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
  // A way back that was under way ends here.
  arrived();
}

/** Where "back" leads when there is no way back. */
export function parentOf(view: string): string | undefined {
  return (view === 'chat' && window.__kxChatReturn) || viewOf(view)?.parent;
}

function canReturnTo({ view, of }: Place): boolean {
  const description = viewOf(view);
  return description !== undefined && !description.isOver?.(of);
}

/** Ends the wait of `walkBack`. */
let arrived: () => void = () => undefined;

function onPop(event: PopStateEvent): void {
  const state = event.state as ReturnType<typeof entryShown>;
  const place = placeIn(state);
  if (!place) return arrived();
  // An overlay's own entry lies on the depth of the view beneath it; that overlay closes itself.
  const reached = state!.kxDepth ?? depth;
  const mayReturn = isOwnEntry(state) && canReturnTo(place);
  // The way forward ends before what is over.
  if (reached > depth && !mayReturn) return history.back();
  const isLeaving = reached < depth;
  depth = reached;
  if (isLeaving && !walk && closeTopOverlay()) return history.forward();
  // For the user that was no step. Only a step from the first view leaves the app.
  if (isLeaving && isSame(place, here()) && (depth > 0 || (isCaught && !walk))) return history.back();
  if (mayReturn) {
    if (!isSame(place, here())) show(place, true);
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

/** The way back under way. A second tap on "back" belongs to it. */
let walk: Promise<void> | null = null;

/** Goes back one level. `target` is shown when the history can't be walked; `done` runs once the view has changed. */
export function navigateBack(target = 'rec', done?: () => void): void {
  walk ??= walkBack(target).finally(() => (walk = null));
  void walk.then(done);
}

async function walkBack(target: string): Promise<void> {
  const from = here();
  // However long the browser takes for it, that is the one step.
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
  // A reload keeps the entries beneath, the first of which shows the same view as the page now does.
  before = entryShown();
  depth = before?.kxDepth ?? 0;
  isCaught = depth > 0;
  replace(here());
  on('view-entered', ({ view, previous, returning, isOther }) => {
    if (isOther && !returning) record(previous);
    saveItem('kx_last_view', view);
  });
  addEventListener('popstate', onPop);
  // The next user begins with their recordings, also when the page starts anew for them.
  whenUserLeaves(() => replace({ view: 'rec' }));
}
