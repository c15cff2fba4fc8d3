// Everything that lies over the page: it escapes the page's hiding rule, closes on the back key and on Escape,
// keeps the focus inside and gives it back.

import { catchBack } from '../places/back-stack';
import { $, $$ } from '../dom';
import { on } from '../events';
import { here, recordingHere } from '../places/place';
import { noteChange } from './double-tap';
import { focusHeading, isVisible } from './focus';
import { isForInputMethod } from './input-method';

/** Stacking levels, lowest first. */
export const LAYER = {
  sheet: 1000,
  /** Pages over the whole screen. */
  page: 9500,
  reader: 10_010,
  /** Sheets that a page or the reader opens. */
  abovePages: 10_020,
  /** News of the app: it stays, whatever the screen beneath shows. */
  notice: 10_050,
  languages: 99_990,
  update: 99_998,
  gate: 99_999,
  account: 100_000,
  readerOverGate: 100_010,
  confirm: 100_060,
} as const;

export interface OverlayOptions {
  /** Value of `data-kx-overlay`; also a class for the overlay's style. */
  name: string;
  /** At least; what is opened from another overlay lies above that one. */
  layer: number;
  label: string;
  /** Runs once, after the overlay is gone, however it was closed. */
  onClose?: () => void;
  /** False for what must be answered: neither back key, Escape nor a tap beside it closes it. */
  dismissible?: boolean;
}

export interface Overlay {
  element: HTMLElement;
  close(): void;
  /** Ends when the overlay closes; pass it to listeners and requests that serve it. */
  signal: AbortSignal;
}

interface OpenOverlay {
  element: HTMLElement;
  layer: number;
  /** What had the focus before, and gets it back. */
  cameFrom: Element | null;
}

declare global {
  interface Window {
    /** Absent in older browsers. */
    CloseWatcher?: new (options: { signal: AbortSignal }) => { onclose: (() => void) | null };
  }
}

/** In a browser or an installed app, the phone's back key closes this too: over the first screen it would leave the page. */
export function closesOnBack(close: () => void, signal: AbortSignal): void {
  if (window.CloseWatcher) new window.CloseWatcher({ signal }).onclose = close;
  else catchBack();
}

/** It acts on what it was opened over. The shell may show something else beneath: the next tap would be meant for that. */
function closeWhenElsewhere(close: () => void, signal: AbortSignal): void {
  const [{ view }, recording] = [here(), recordingHere()];
  for (const name of ['view-entered', 'record-changed'] as const) on(name, () => (here().view !== view || recordingHere() !== recording) && close(), signal);
}

/** The overlays on screen, the lowest first. */
let stack: OpenOverlay[] = [];

export const hasOverlay = () => stack.length > 0;

/** Something that the user has opened, which another screen beneath it would close. */
export const isInOverlay = () => stack.some(({ layer }) => layer !== LAYER.notice);

const FADE_MS = 180;
/** Nobody has seen it sooner: what the system opens may come under a finger that meant something else. */
const SEEN_MS = 300;

/** Mounts an empty overlay on the body; render into its element. A tap on the element itself is a tap beside the content. */
export function openOverlay({ name, layer, label, onClose, dismissible = true }: OverlayOptions): Overlay {
  const isNews = layer === LAYER.notice;
  const opener = stack.find(({ element }) => element.contains(document.activeElement));
  layer = Math.max(layer, opener?.layer ?? 0);
  const scope = new AbortController();
  const { signal } = scope;
  const element = document.createElement('div') as HTMLElement & { __kxClose?: () => void };
  element.className = `overlay ${name}`;
  element.dataset.kxOverlay = name;
  element.style.zIndex = String(layer);
  // `aria-modal` would take the page's announcements from iPhones' readers; the rest is hidden from them anyway.
  element.role = 'dialog';
  element.ariaLabel = label;
  element.tabIndex = -1;

  const own: OpenOverlay = { element, layer, cameFrom: document.activeElement };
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
    // A press that began elsewhere, on what the overlay now covers or within its content, is no tap beside it.
    let pressed: EventTarget | null = null;
    const openedAt = performance.now();
    element.addEventListener('pointerdown', ({ target, timeStamp }) => (pressed = timeStamp - openedAt > SEEN_MS ? target : null));
    element.addEventListener('click', ({ target, detail }) => target === element && (detail === 0 || pressed === element) && close());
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
  noteChange();
  element.focus({ preventScroll: true });
  uncoverTop();
  return { element, close, signal };
}

/** Only the topmost overlay can be reached, by finger, key or screen reader. */
function uncoverTop(): void {
  const top = stack.at(-1);
  for (const { element } of stack) element.inert = element !== top?.element;
  // An inert page would be styled anew, with every row of a long list. The overlay covers it, and takes the focus back.
  const page = $('main');
  if (page) page.ariaHidden = top ? 'true' : null;
}

/** True while something stands above a layer; whatever opened there now could not be reached. */
export function isCovered(layer: number): boolean {
  return stack.some((other) => other.layer > layer);
}

function leave(own: OpenOverlay): void {
  noteChange();
  const { element, cameFrom } = own;
  const wasTop = stack.at(-1) === own;
  stack = stack.filter((other) => other !== own);
  // What was opened from here gives the focus back to where this overlay came from.
  for (const other of stack) if (element.contains(other.cameFrom)) other.cameFrom = cameFrom;
  uncoverTop();
  element.inert = true;
  element.dataset.kxOverlay = 'closing';
  // While it fades, it answers nothing any more.
  element.addEventListener('click', (event) => event.stopPropagation(), { capture: true });
  setTimeout(() => element.remove(), FADE_MS);
  if (!wasTop) return;
  const target = cameFrom?.isConnected ? cameFrom : stack.at(-1)?.element;
  // The row that it was opened from may be gone.
  if (target && isVisible(target)) (target as HTMLElement).focus({ preventScroll: true });
  else focusHeading($('.phone-view.active') ?? document.body);
}

const FOCUSABLE = 'a[href], iframe, summary, :enabled, [tabindex="0"]';

function keepFocusInside(element: HTMLElement, event: KeyboardEvent): void {
  const stops = $$(FOCUSABLE, element).filter(({ tabIndex, offsetParent }) => tabIndex >= 0 && offsetParent);
  const first = stops[0];
  const last = stops.at(-1);
  if (!first || !last) return event.preventDefault();
  const focused = document.activeElement;
  // The control that had it is gone or rests: the browser goes on from its place.
  if (focused === document.body) return;
  const inside = element.contains(focused) && focused !== element;
  if (inside && focused !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}
