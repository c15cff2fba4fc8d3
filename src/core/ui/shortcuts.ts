import { isCovered, LAYER } from './overlay';

/** Runs an action on a key press, unless an overlay is open that would cover the result. */
export function onShortcut(isMeant: (event: KeyboardEvent) => boolean, run: () => void): void {
  addEventListener('keydown', (event) => {
    if (!isMeant(event) || isCovered(LAYER.sheet)) return;
    event.preventDefault();
    run();
  });
}
