import { nothing, render } from 'lit-html';
import { whenUserLeaves } from '../../net';
import { fetchAhead } from '../../net/fetch-ahead';
import { publish } from '../app';
import { $, $$, viewElement } from '../dom';
import { emit } from '../events';
import { reopen } from '../start/missing-parts';
import { noteOpening, noteReturn } from '../ui/double-tap';
import { focusHeading, isVisible } from '../ui/focus';
import { arriveAt, here, isSame, placeOf, type Place } from './place';
import { awaited, unread } from '../ui/state';
import { allViews, viewOf, type Screen, type Visit } from './views';

declare global {
  interface Window {
    __kxNavigateTo(view: string): void;
    /** The view shown before the last switch. */
    __kxNavPrev?: string;
  }
}

export function activeView(): string | null {
  return $('.phone-view.active')?.dataset.protoState ?? null;
}

/** Shows a view and enters its screen. `of` is its subject, if it has one. Unknown views are ignored. */
export function navigateTo(view: string, of?: string): void {
  show(placeOf(view, of), false);
}

/** Changes the shown place. All navigation ends here. */
export function show(place: Place, returning: boolean): void {
  const { view: target } = place;
  if (!viewOf(target)) return;
  const previous = activeView();
  const isOther = !isSame(place, here());
  const focused = $('.phone-screen :focus');
  heading = undefined;
  // The old screen ends before any event of the change.
  if (isOther) visit.abort();
  if (previous !== target) {
    if (returning) noteReturn();
    else noteOpening();
    if (previous) window.__kxNavPrev = previous;
    keepingPlace(previous, target, returning, () => {
      // Set before the scroll position is measured, or the new view would be styled twice.
      document.documentElement.dataset.kxMove = returning ? 'back' : viewOf(target)?.root ? 'tab' : 'deeper';
      for (const view of $$('.phone-view')) view.classList.toggle('active', view.dataset.protoState === target);
      paintFrame(target);
    });
  }
  arriveAt(place);
  emit('view-entered', { view: target, previous, returning, isOther });
  // A handler may have navigated on.
  if (here().view !== target) return;
  enter(here(), returning);
  if (previous && isOther) passFocusOn(focused, previous, target, returning);
}

/** Scroll position of each view when it was left. WebKit forgets that of a hidden element. */
const places = new Map<string, number>();

/** The list of recordings scrolls by itself; all other views share one scroller. */
const scrollerOf = (view: string) => $(view === 'rec' ? '.phone-rec-list' : '.phone-screen-content')!;

function keepingPlace(previous: string | null, target: string, returning: boolean, change: () => void): void {
  if (previous) places.set(previous, scrollerOf(previous).scrollTop);
  change();
  const comesBack = returning || viewOf(target)?.root;
  scrollerOf(target).scrollTop = (comesBack && places.get(target)) || 0;
}

/** The focused element of each view when it was left. */
const leftAt = new Map<string, Element>();

/**
 * Moves the focus when its element was hidden with the old view: to the element that had it when the user returns, else to
 * the new view's heading.
 */
function passFocusOn(focused: Element | null, previous: string, target: string, returning: boolean): void {
  if (!focused || isVisible(focused)) return;
  // A removed element would keep its whole list in memory.
  if (focused.isConnected) leftAt.set(previous, focused);
  const before = returning ? leftAt.get(target) : undefined;
  if (before && isVisible(before)) (before as HTMLElement).focus({ preventScroll: true });
  else heading = focusHeading(viewElement(target));
}

/** The heading that got the focus last, or the view in its place. */
let heading: HTMLElement | undefined;

/** Moves the focus to the heading of a screen that was loaded late, unless the user has moved it since. */
function keepOnHeading(view: HTMLElement): void {
  const { activeElement } = document;
  const hasStayed = activeElement === heading || (activeElement === document.body && heading && !isVisible(heading));
  if (hasStayed) heading = focusHeading(view);
}

function paintFrame(view: string): void {
  const root = document.documentElement;
  for (const name of [...root.classList]) if (name.startsWith('kx-av-')) root.classList.remove(name);
  root.classList.add(`kx-av-${view}`);
  const deep = !viewOf(view)?.root;
  root.classList.toggle('kx-deep', deep);
  root.classList.toggle('kx-own-head', viewOf(view)?.ownHead === true);

  const bar = $('.phone-topbar')!;
  for (const tab of $$('.phone-bottombar button')) {
    const current = tab.dataset.protoGo === view;
    tab.classList.toggle('active', current);
    if (current) {
      tab.setAttribute('aria-current', 'page');
      $('.brand', bar)!.replaceChildren($('svg', tab)!.cloneNode(true));
    } else tab.removeAttribute('aria-current');
  }

  bar.dataset.tab = view;
  bar.classList.toggle('has-back', deep);
  const { title, sub = '' } = viewOf(view) ?? {};
  if (title === undefined) return;
  $('.title', bar)!.textContent = title;
  $('.sub', bar)!.textContent = sub;
}

let visit = new AbortController();
/** The place whose screen is being entered. Entering it again during that time does nothing. */
let entering: Place | null = null;

function enter(place: Place, returning: boolean): void {
  const { screen } = viewOf(place.view)!;
  if (entering && !visit.signal.aborted && isSame(entering, place)) return;
  visit.abort();
  visit = new AbortController();
  if (!screen) return;
  const { signal } = visit;
  entering = place;
  // Screens show their own errors; others are reported.
  void beginVisit(screen, { view: viewElement(place.view), signal, of: place.of, returning })
    .catch(reportError)
    .finally(() => {
      if (!signal.aborted) entering = null;
    });
}

/** Clears the shown screen and enters it again. */
export function drawAnew(): void {
  visit.abort();
  render(nothing, viewElement(here().view));
  paintFrame(here().view);
  enter(here(), false);
}

/** Loaded screens. They draw synchronously, so that neither an empty view nor content of an earlier visit is seen. */
const ready = new Map<unknown, Screen>();

async function beginVisit(screen: Screen | (() => Promise<Screen>), visit: Visit): Promise<void> {
  const { view, signal } = visit;
  const found = 'enter' in screen ? screen : ready.get(screen) ?? await fetchInto(view, () => prepare(screen));
  if (!found || signal.aborted) return;
  const entered = found.enter(visit);
  keepOnHeading(view);
  await entered;
}

/** Fetches a screen and waits for restored entries of `own`, which it may show. */
export async function prepare(screen: () => Promise<Screen>): Promise<Screen> {
  const [found] = await Promise.all([screen(), fetchAhead(() => import('../../net/own-copy')).then((code) => code?.ownIsBack())]);
  ready.set(screen, found);
  return found;
}

/** Fetches a screen. An empty view shows that it is loading, or that loading failed. */
export async function fetchInto<Part>(view: HTMLElement, fetchScreen: () => Promise<Part>): Promise<Part | undefined> {
  const isEmpty = $$(':scope > :not(.legacy)', view).length === 0;
  const waiting = window.setTimeout(() => isEmpty && render(awaited(), view), 200);
  // The view itself tells of a failure.
  const found = await fetchAhead(fetchScreen);
  clearTimeout(waiting);
  if (!found && isEmpty) render(unread(reopen, '这个页面没有加载出来', '请检查网络后再试。'), view);
  return found;
}

/** Clears all views when the user leaves. A screen that is loaded late would else show the previous user's content first. */
function clearViews(): void {
  for (const { name, screen } of allViews()) {
    // The list of recordings clears itself.
    if (!screen || name === 'rec') continue;
    const clear = () => render(nothing, viewElement(name));
    if (name === activeView()) visit.signal.addEventListener('abort', clear);
    else clear();
  }
}

/** Controls with `data-proto-go` navigate to the view that it names. */
export function installNavigation(): void {
  publish({ __kxNavigateTo: (view) => navigateTo(view) });
  paintFrame(activeView() ?? 'rec');
  whenUserLeaves(clearViews);
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('.proto-band [data-proto-go]');
    if (!control) return;
    event.preventDefault();
    navigateTo(control.dataset.protoGo!);
  });
}
