// Overlays: sheets, dialogs and full pages above the page. They close on the back key and on Escape, keep the focus inside and
// return it.

import { catchBack } from '../places/back-stack';
import { $, $$ } from '../dom';
import { on } from '../events';
import { here, recordingHere } from '../places/place';
import { noteChange, noteOpening, noteUncovered } from './double-tap';
import { focusHeading, isVisible } from './focus';
import { isForInputMethod } from './input-method';

/** `z-index` of the kinds of overlays, lowest first. */
export const LAYER = {
  sheet: 1000,
  /** Full-screen pages. */
  page: 9500,
  reader: 10_010,
  /** Sheets opened from a page or from the reader. */
  abovePages: 10_020,
  /** Messages of the app, which stay open when another screen is shown. */
  notice: 10_050,
  languages: 99_990,
  update: 99_998,
  gate: 99_999,
  account: 100_000,
  readerOverGate: 100_010,
  confirm: 100_060,
} as const;

/** Overlays that cover the whole screen: beside their content is only an empty margin. */
const FULL_SCREEN: number[] = [LAYER.page, LAYER.reader, LAYER.account, LAYER.readerOverGate];

export interface OverlayOptions {
  /** Value of `data-kx-overlay`, and a class for styles. */
  name: string;
  /** Lowest layer. An overlay opened from another one lies above it. */
  layer: number;
  label: string;
  /** Runs once after the overlay has closed, for any reason. */
  onClose?: () => void;
  /** False if the user has to answer: back key, Escape and taps beside it don't close it then. */
  dismissible?: boolean;
}

export interface Overlay {
  element: HTMLElement;
  close(): void;
  /** Aborts when the overlay closes. */
  signal: AbortSignal;
}

interface OpenOverlay {
  element: HTMLElement;
  layer: number;
  /** The element that gets the focus when the overlay closes. */
  cameFrom: Element | null;
  /** The view that was shown when the overlay opened. */
  view: Element | null;
}

declare global {
  interface Window {
    /** Absent in older browsers. */
    CloseWatcher?: new (options: { signal: AbortSignal }) => { onclose: (() => void) | null };
  }
}

/** Closes on the back key in browsers and installed apps, where it would else leave the page. */
export function closesOnBack(close: () => void, signal: AbortSignal): void {
  if (window.CloseWatcher) new window.CloseWatcher({ signal }).onclose = close;
  else catchBack();
}

/** Closes an overlay when the shell shows another place beneath it, because its buttons act on the old one. */
function closeWhenElsewhere(close: () => void, signal: AbortSignal): void {
  const [{ view }, recording] = [here(), recordingHere()];
  for (const name of ['view-entered', 'record-changed'] as const)
    on(name, () => (here().view !== view || recordingHere() !== recording) && close(), signal);
}

/** Open overlays, lowest first. */
let stack: OpenOverlay[] = [];

export const hasOverlay = () => stack.length > 0;

/**
 * For what opens late. The returned function gives true until the user navigates, or an overlay opens or closes: after that, it would
 * open over something else.
 */
export function noteScreen(): () => boolean {
  const [place, overlays] = [here(), stack];
  return () => place === here() && overlays === stack;
}

/** True if an overlay is open that navigation would close. */
export const isInOverlay = () => stack.some(({ layer }) => layer !== LAYER.notice);

const FADE_MS = 180;
/** Taps beside an overlay are ignored until the user can have seen it: it may have opened under a moving finger. */
const SEEN_MS = 300;

/** Opens an empty overlay; render into its element. A tap on the element itself, beside the content, closes sheets and dialogs. */
export function openOverlay({ name, layer, label, onClose, dismissible = true }: OverlayOptions): Overlay {
  const isNews = layer === LAYER.notice;
  const isFullScreen = FULL_SCREEN.includes(layer);
  const opener = stack.find(({ element }) => element.contains(document.activeElement));
  layer = Math.max(layer, opener?.layer ?? 0);
  const scope = new AbortController();
  const { signal } = scope;
  const element = document.createElement('div') as HTMLElement & { __kxClose?: () => void };
  element.className = `overlay ${name}`;
  element.dataset.kxOverlay = name;
  element.style.zIndex = String(layer);
  // No `aria-modal`: iPhones would ignore announcements. The page beneath is hidden from screen readers anyway.
  element.role = 'dialog';
  element.ariaLabel = label;
  element.tabIndex = -1;

  const own: OpenOverlay = { element, layer, cameFrom: document.activeElement, view: $('.phone-view.active') };
  const close = () => {
    if (signal.aborted) return;
    scope.abort();
    delete element.__kxClose;
    leave(own);
    onClose?.();
  };
  if (dismissible) {
    element.__kxClose = close;
    closesOnBack(close, signal);
    if (!isNews) closeWhenElsewhere(close, signal);
    // Taps that began within the content or before the overlay opened don't close it.
    let pressed: EventTarget | null = null;
    const openedAt = performance.now();
    element.addEventListener('pointerdown', ({ target, timeStamp }) => (pressed = timeStamp - openedAt > SEEN_MS ? target : null));
    if (!isFullScreen) element.addEventListener('click', ({ target, detail }) => target === element && (detail === 0 || pressed === element) && close());
  }
  document.addEventListener('focusin', ({ target, relatedTarget: previous }) => {
    if (stack.at(-1) !== own || !$('main')?.contains(target as Node)) return;
    (element.contains(previous as Node | null) ? (previous as HTMLElement) : element).focus({ preventScroll: true });
  }, { signal });
  document.addEventListener('keydown', (event) => {
    if (stack.at(-1) !== own || event.defaultPrevented || isForInputMethod(event)) return;
    if (event.key === 'Escape' && dismissible) {
      event.preventDefault();
      close();
    }
    if (event.key === 'Tab') keepFocusInside(element, event);
  }, { signal });

  document.body.append(element);
  stack = [...stack, own].sort((one, other) => one.layer - other.layer);
  noteOpening();
  element.focus({ preventScroll: true });
  uncoverTop();
  return { element, close, signal };
}

/** Makes only the topmost overlay reachable for pointer, keyboard and screen reader. */
function uncoverTop(): void {
  const top = stack.at(-1);
  for (const { element } of stack) element.inert = element !== top?.element;
  // `inert` on the page would restyle every row of a long list. The overlay covers the page and takes the focus back.
  const page = $('main');
  if (page) page.ariaHidden = top ? 'true' : null;
}

/** True while an overlay above `layer` is open, so that one opened there couldn't be reached. */
export function isCovered(layer: number): boolean {
  return stack.some((other) => other.layer > layer);
}

function leave(own: OpenOverlay): void {
  noteChange();
  const { element, cameFrom } = own;
  const wasTop = stack.at(-1) === own;
  stack = stack.filter((other) => other !== own);
  // Overlays opened from this one return the focus to this one's opener.
  for (const other of stack) if (element.contains(other.cameFrom)) other.cameFrom = cameFrom;
  uncoverTop();
  if (wasTop) noteUncovered(stack.at(-1)?.element ?? own.view);
  element.inert = true;
  element.dataset.kxOverlay = 'closing';
  // No clicks while it fades out.
  element.addEventListener('click', (event) => event.stopPropagation(), { capture: true });
  setTimeout(() => element.remove(), FADE_MS);
  if (!wasTop) return;
  const target = cameFrom?.isConnected ? cameFrom : stack.at(-1)?.element;
  // The opener may have been removed, or nothing had the focus.
  if (target && target !== document.body && isVisible(target)) (target as HTMLElement).focus({ preventScroll: true });
  else focusHeading($('.phone-view.active') ?? document.body);
}

const FOCUSABLE = 'a[href], iframe, summary, :enabled, [tabindex="0"]';

function keepFocusInside(element: HTMLElement, event: KeyboardEvent): void {
  const stops = $$(FOCUSABLE, element).filter(({ tabIndex, offsetParent }) => tabIndex >= 0 && offsetParent);
  const first = stops[0];
  const last = stops.at(-1);
  if (!first || !last) return event.preventDefault();
  const focused = document.activeElement;
  // The focused control was removed or disabled: the browser continues from its position.
  if (focused === document.body) return;
  const inside = element.contains(focused) && focused !== element;
  if (inside && focused !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}
