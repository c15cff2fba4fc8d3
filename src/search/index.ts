import { $, App, define, onShortcut, opener, topButton } from '../core';

export type { ResultKind } from './kinds';

declare module '../core/app' {
  interface AppOperations {
    openGlobalSearch(): void;
    _closeGlobalSearch(): void;
  }
}

/** Search through all of the user's data. Its code and sources are fetched when it is first opened. */
export function installSearch(load: () => Promise<() => void>): void {
  define({ openGlobalSearch: opener(load), _closeGlobalSearch: () => $('#kx-gsearch-host [data-act="close"]')?.click() });
  topButton({ id: 'kx-top-search', label: '全局搜索', icon: 'search', open: () => App.openGlobalSearch() });
  // Cmd+K or Ctrl+K opens the search anywhere.
  onShortcut(({ key, metaKey, ctrlKey }) => (metaKey || ctrlKey) && key.toLowerCase() === 'k', () => App.openGlobalSearch());
}
