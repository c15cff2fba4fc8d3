import { App, whenDefined } from './app';
import { navigateTo } from './navigation';

declare module './app' {
  interface AppOperations {
    /** Asks the assistant; `display` is what the user sees as their question. */
    sendChat(prompt: string, options?: { display?: string }): unknown;
  }
}

/** Any control with `data-kx-ask` opens the chat and asks what it holds; an empty one only opens the chat. */
export function installAskControls(): void {
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('[data-kx-ask]');
    if (!control) return;
    event.preventDefault();
    const { kxAsk: prompt, kxAskLabel, kxReturn } = control.dataset;
    const label = (kxAskLabel ?? control.textContent).trim();
    window.__kxChatReturn = kxReturn ?? '';
    navigateTo('chat');
    if (!prompt) return;
    void whenDefined('sendChat').then(() => App.sendChat(prompt, label && label !== prompt ? { display: label } : undefined));
  }, { capture: true });
}
