import { closeTopOverlay, hasOverlay } from '../core';
import { card, changeCard, type CardState } from './state';

// Each pane has its own history entry: "back" closes the pane before it leaves the device page.

export function openPane(devicePane: Exclude<CardState['devicePane'], ''>): void {
  const isOpen = card().devicePane === devicePane;
  changeCard({ devicePane, paneCovered: false });
  if (!isOpen) history.pushState({ kxPenPane: devicePane }, '');
}

export function closePane(): void {
  if (!card().devicePane) return;
  // Before `history.back()`, which takes effect later: a second tap must not go back twice.
  changeCard({ devicePane: '' });
  history.back();
}

export function closePanesOnBack(signal: AbortSignal): void {
  addEventListener('popstate', ({ state }: PopStateEvent) => {
    // A sheet over the pane closes first.
    if (card().devicePane && hasOverlay() && closeTopOverlay()) return history.forward();
    changeCard({ devicePane: (state as { kxPenPane?: CardState['devicePane'] } | null)?.kxPenPane ?? '' });
  }, { signal });
}
