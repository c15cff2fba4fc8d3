import { App, whenDefined } from './app';

declare module './app' {
  interface AppOperations {
    openGlobalSearch(): void;
    showHelp(): void;
  }
}

/** Command or Control with K searches from anywhere; "?" explains the app unless it is being typed. */
export function installShortcuts(): void {
  addEventListener('keydown', (event) => {
    const typing = (event.target as Element).closest?.('input, textarea, [contenteditable]');
    if ((event.metaKey || event.ctrlKey) && event.key.toLowerCase() === 'k') {
      event.preventDefault();
      void whenDefined('openGlobalSearch').then(() => App.openGlobalSearch());
    } else if (event.key === '?' && !typing) {
      event.preventDefault();
      void whenDefined('showHelp').then(() => App.showHelp());
    }
  });
}
