import { App, define, opener, topButton } from '../core';

declare module '../core/app' {
  interface AppOperations {
    openMessages(): void;
  }
}

/** The bell in the top bar and the messages behind it. */
export function installMessages(): void {
  define({ openMessages: opener(() => import('./sheet').then(({ openMessages }) => openMessages)) });
  const bell = topButton({ id: 'kx-top-msg', label: '消息中心', icon: 'bell', open: () => App.openMessages() });
  const dot = document.createElement('span');
  dot.id = 'kx-top-dot';
  bell.append(dot);
}
