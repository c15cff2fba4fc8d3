import { html, nothing, render } from 'lit-html';
import { whenUserLeaves } from '../../net';
import { fetchAhead } from '../../net/fetch-ahead';
import { publish } from '../app';
import { $, $$, viewElement } from '../dom';
import { emit } from '../events';
import { reopen } from '../start/missing-parts';
import { noteChange } from '../ui/double-tap';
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

/** Shows a view, about one thing where `of` names it, and enters its screen. A view that nobody has described leaves the user where they are. */
export function navigateTo(view: string, of?: string): void {
  show(placeOf(view, of), false);
}

/** The one operation that changes what is shown. */
export function show(place: Place, returning: boolean): void {
  const { view: target } = place;
  if (!viewOf(target)) return;
  const previous = activeView();
  const isOther = !isSame(place, here());
  const focused = $('.phone-screen :focus');
  heading = undefined;
  // The screen that is left hears nothing of what comes.
  if (isOther) visit.abort();
  if (previous !== target) {
    noteChange();
    if (previous) window.__kxNavPrev = previous;
    keepingPlace(previous, target, returning, () => {
      // Told after the place has been measured, it would have the whole new view styled a second time.
      document.documentElement.dataset.kxMove = returning ? 'back' : viewOf(target)?.root ? 'tab' : 'deeper';
      for (const view of $$('.phone-view')) view.classList.toggle('active', view.dataset.protoState === target);
      paintFrame(target);
    });
  }
  arriveAt(place);
  emit('view-entered', { view: target, previous, returning, isOther });
  // What heard of it may have led on to another view.
  if (here().view !== target) return;
  enter(here(), returning);
  if (previous && isOther) passFocusOn(focused, previous, target, returning);
}

/** How far each view was scrolled when it was left: all views share one scroller. */
const places = new Map<string, number>();

function keepingPlace(previous: string | null, target: string, returning: boolean, change: () => void): void {
  const scroller = $('.phone-screen-content')!;
  if (previous) places.set(previous, scroller.scrollTop);
  change();
  const comesBack = returning || viewOf(target)?.root;
  scroller.scrollTop = (comesBack && places.get(target)) || 0;
}

/** What had the focus in each view when it was left. */
const leftAt = new Map<string, Element>();

/**
 * The control that had the focus went away with its view. Keys and screen readers go on from where the user was in the
 * view that they return to, else from the heading of the new one.
 */
function passFocusOn(focused: Element | null, previous: string, target: string, returning: boolean): void {
  if (!focused || isVisible(focused)) return;
  // What has gone with its rows would keep all of them in memory.
  if (focused.isConnected) leftAt.set(previous, focused);
  const before = returning ? leftAt.get(target) : undefined;
  if (before && isVisible(before)) (before as HTMLElement).focus({ preventScroll: true });
  else heading = focusHeading(viewElement(target));
}

/** The heading that the focus was given to, or the view in its place. */
let heading: HTMLElement | undefined;

/** A screen that was fetched late may have a heading of its own. Whoever has gone on from the first one stays there. */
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
  root.classList.remove('is-unread');

  for (const tab of $$('.phone-bottombar button')) {
    const current = tab.dataset.protoGo === view;
    tab.classList.toggle('active', current);
    if (current) tab.setAttribute('aria-current', 'page');
    else tab.removeAttribute('aria-current');
  }

  const bar = $('.phone-topbar')!;
  bar.dataset.tab = view;
  bar.classList.toggle('has-back', deep);
  const { title, sub = '' } = viewOf(view) ?? {};
  if (title === undefined) return;
  $('.title', bar)!.textContent = title;
  $('.sub', bar)!.textContent = sub;
}

let visit = new AbortController();
/** The place whose screen is still being entered. Entering it again meanwhile starts nothing. */
let entering: Place | null = null;

function enter(place: Place, returning: boolean): void {
  const { screen } = viewOf(place.view)!;
  if (entering && !visit.signal.aborted && isSame(entering, place)) return;
  visit.abort();
  visit = new AbortController();
  if (!screen) return;
  const { signal } = visit;
  entering = place;
  // The screens report their own failures.
  void beginVisit(screen, { view: viewElement(place.view), signal, of: place.of, returning })
    .catch(reportError)
    .finally(() => {
      if (!signal.aborted) entering = null;
    });
}

/** Begins the screen that is shown from nothing. */
export function drawAnew(): void {
  visit.abort();
  render(nothing, viewElement(here().view));
  paintFrame(here().view);
  enter(here(), false);
}

/** Screens that were fetched for an earlier visit. They draw at once: nobody sees, or taps, what that visit has left. */
const ready = new Map<unknown, Screen>();

async function beginVisit(screen: Screen | (() => Promise<Screen>), visit: Visit): Promise<void> {
  const { view, signal } = visit;
  const found = 'enter' in screen ? screen : ready.get(screen) ?? await fetched(view, () => withOwn(screen));
  if (!found) return;
  ready.set(screen, found);
  if (signal.aborted) return;
  const entered = found.enter(visit);
  keepOnHeading(view);
  await entered;
}

/** What its user has written last may still be coming back. */
async function withOwn(fetchScreen: () => Promise<Screen>): Promise<Screen> {
  const [screen] = await Promise.all([fetchScreen(), fetchAhead(() => import('../../net/own-copy')).then((code) => code?.ownIsBack())]);
  return screen;
}

/** Tells that a screen couldn't be shown. Where that screen has a header of its own, the frame's header leads back. */
export function showUnread(view: HTMLElement, ...words: Parameters<typeof unread>): void {
  render(html`<div class="unshown">${unread(...words)}</div>`, view);
  document.documentElement.classList.toggle('is-unread', view.matches('.active'));
}

/** Fetches a screen; an empty view says meanwhile that something comes, or that it couldn't be had. */
export async function fetched<Part>(view: HTMLElement, fetchScreen: () => Promise<Part>): Promise<Part | undefined> {
  const isEmpty = $$(':scope > :not(.legacy)', view).length === 0;
  const waiting = window.setTimeout(() => isEmpty && render(awaited(), view), 200);
  try {
    return await fetchScreen();
  } catch {
    if (isEmpty) showUnread(view, reopen, '这个页面没有加载出来', '请检查网络后再试。');
    return undefined;
  } finally {
    clearTimeout(waiting);
  }
}

/** A fetched screen draws a moment after its view is shown: until then, the next user would see what the last one had there. */
function clearViews(): void {
  for (const { name, screen } of allViews()) {
    // The first view's list empties itself.
    if (!screen || name === 'rec') continue;
    const clear = () => render(nothing, viewElement(name));
    if (name === activeView()) visit.signal.addEventListener('abort', clear);
    else clear();
  }
}

/** Any control in the frame with `data-proto-go` navigates to the view that it names. */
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
