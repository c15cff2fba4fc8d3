// Everything that lies over the page: it escapes the page's hiding rule, closes on the back key and on Escape,
// keeps the focus inside and gives it back.

/** Stacking levels, lowest first. */
export const LAYER = {
  sheet: 1000,
  toast: 1500,
  reader: 10_010,
  support: 10_020,
  notice: 10_050,
  languages: 99_990,
  gate: 99_999,
  account: 100_000,
  confirm: 100_060,
} as const;

export interface OverlayOptions {
  /** Value of `data-kx-overlay`; also a class for the overlay's style. */
  name: string;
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

/** Mounts an empty overlay on the body; render into its element. A tap on the element itself is a tap beside the content. */
export function openOverlay({ name, layer, label, onClose, dismissible = true }: OverlayOptions): Overlay {
  const scope = new AbortController();
  const element = document.createElement('div') as HTMLElement & { __kxClose?: () => void };
  element.className = `overlay ${name}`;
  element.dataset.kxOverlay = name;
  element.style.zIndex = String(layer);
  element.role = 'dialog';
  element.ariaModal = 'true';
  element.ariaLabel = label;
  element.tabIndex = -1;

  const cameFrom = document.activeElement as HTMLElement | null;
  const close = () => {
    if (scope.signal.aborted) return;
    scope.abort();
    element.remove();
    cameFrom?.focus?.({ preventScroll: true });
    onClose?.();
  };
  if (dismissible) {
    element.__kxClose = close;
    element.addEventListener('click', (event) => event.target === element && close());
  }
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && dismissible) {
      event.stopPropagation();
      close();
    }
    if (event.key === 'Tab') keepFocusInside(element, event);
  });
  document.body.append(element);
  element.focus({ preventScroll: true });
  return { element, close, signal: scope.signal };
}

const FOCUSABLE = 'a[href], button:not([disabled]), input:not([disabled]), textarea:not([disabled]), select, [tabindex="0"]';

function keepFocusInside(element: HTMLElement, event: KeyboardEvent): void {
  const stops = [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.offsetParent !== null);
  const first = stops[0];
  const last = stops.at(-1);
  if (!first || !last) return event.preventDefault();
  const leaving = event.shiftKey ? document.activeElement === first || document.activeElement === element : document.activeElement === last;
  if (!leaving) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}
