import { App, whenDefined } from '../app';
import { navigateTo } from '../places/navigation';

declare module '../app' {
  interface AppOperations {
    /** Asks the assistant; `display` is what the user sees as their question. */
    sendChat(question: string, options?: { display?: string }): unknown;
  }
}

export interface Question {
  /** Without one the chat only opens. */
  question?: string;
  /** What the user sees as their question; without it the question itself. */
  label?: string;
  /** Where "back" leads from the chat; without it to the assistant. */
  returnView?: string;
}

/** Opens the chat and asks the assistant there. */
export function askAssistant({ question, label, returnView = '' }: Question = {}): void {
  window.__kxChatReturn = returnView;
  navigateTo('chat');
  if (!question) return;
  void whenDefined('sendChat').then(() => App.sendChat(question, label && label !== question ? { display: label } : undefined));
}

/** Any control with `data-kx-ask` asks what it holds. */
export function installAskControls(): void {
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('[data-kx-ask]');
    if (!control) return;
    event.preventDefault();
    const { kxAsk: question, kxAskLabel: label = control.textContent, kxReturn: returnView } = control.dataset;
    askAssistant({ question, label: label.trim(), returnView });
  }, { capture: true });
}
