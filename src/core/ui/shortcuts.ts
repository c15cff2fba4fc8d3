import { App, whenDefined } from '../app';
import { isCovered, LAYER } from './overlay';

declare module '../app' {
  interface AppOperations {
    showHelp(): void;
  }
}

/** Runs an action on a key wherever the user is, unless what it opens would lie beneath something. */
export function onShortcut(isMeant: (event: KeyboardEvent) => boolean, run: () => void): void {
  addEventListener('keydown', (event) => {
    if (!isMeant(event) || isCovered(LAYER.sheet)) return;
    event.preventDefault();
    run();
  });
}

const isTyping = ({ target }: Event) => Boolean((target as Element).closest?.('input, textarea, [contenteditable]'));

/** "?" explains the app unless it is being typed. */
export function installShortcuts(): void {
  onShortcut((event) => event.key === '?' && !isTyping(event), () => void whenDefined('showHelp').then(() => App.showHelp()));
}
