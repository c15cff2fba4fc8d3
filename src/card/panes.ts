import { closeTopOverlay, hasOverlay } from '../core';
import { card, changeCard, type CardState } from './state';

// A pane has an entry of its own in the page's history, so that "back" closes it before it leaves the device page.

export function openPane(devicePane: Exclude<CardState['devicePane'], ''>): void {
  const isOpen = card().devicePane === devicePane;
  changeCard({ devicePane, paneCovered: false });
  if (!isOpen) history.pushState({ kxPenPane: devicePane }, '');
}

export function closePane(): void {
  if (!card().devicePane) return;
  // At once: a second tap must not go back once more.
  changeCard({ devicePane: '' });
  history.back();
}

export function closePanesOnBack(signal: AbortSignal): void {
  addEventListener('popstate', ({ state }: PopStateEvent) => {
    // A sheet over the pane goes first.
    if (card().devicePane && hasOverlay() && closeTopOverlay()) return history.forward();
    changeCard({ devicePane: (state as { kxPenPane?: CardState['devicePane'] } | null)?.kxPenPane ?? '' });
  }, { signal });
}
