import { App } from '../app';
import { isCovered, LAYER } from './overlay';

/** Runs an action on a key press, unless an overlay is open that would cover the result. */
export function onShortcut(isMeant: (event: KeyboardEvent) => boolean, run: () => void): void {
  addEventListener('keydown', (event) => {
    if (!isMeant(event) || isCovered(LAYER.sheet)) return;
    event.preventDefault();
    run();
  });
}

const isTyping = ({ target }: Event) => Boolean((target as Element).closest?.('input, textarea, [contenteditable]'));

/** "?" opens the help, unless it is typed into a field. */
export function installShortcuts(): void {
  onShortcut((event) => event.key === '?' && !isTyping(event), () => App.showHelp());
}
