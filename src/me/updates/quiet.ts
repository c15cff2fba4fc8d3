import { $, $$, activeView, hasOverlay, viewOf } from '../../core';
import { mayReload } from '../../net';
import { mayRenew } from '../../net/unrepeatable';

/** Fields that the user has typed into. */
const typedInto = new WeakSet<EventTarget>();

export function watchTyping(): void {
  document.addEventListener('input', ({ target }) => void typedInto.add(target!), { capture: true });
}

const hasUnsentText = () => $$<HTMLInputElement>('input, textarea').some((field) => typedInto.has(field) && field.value.trim() !== '');

/** True if the user is on the first screen of a tab and has nothing in progress. */
export function isQuiet(): boolean {
  return Boolean(viewOf(activeView())?.root) && !hasOverlay() && !$('#kx-entry-gate') && mayReload() && mayRenew() && !hasUnsentText();
}

const LOOK_MS = 1000;

/** Runs `step` as soon as `isFree` returns true. Polls, starting in the next task. */
export function when(isFree: () => boolean, step: () => void): void {
  const look = () => (isFree() ? step() : setTimeout(look, LOOK_MS));
  setTimeout(look);
}
