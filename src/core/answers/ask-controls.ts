import { App, whenDefined } from '../app';
import { navigateTo } from '../places/navigation';

declare module '../app' {
  interface AppOperations {
    /** Asks the assistant in the general chat. `display` is shown in place of the question. */
    sendChat(question: string, options?: { display?: string }): unknown;
  }
}

export interface Question {
  /** Without a question, the chat only opens. */
  question?: string;
  /** Shown in place of the question. */
  label?: string;
  /** The view that "back" leads to from the chat; by default the assistant's. */
  returnView?: string;
}

/** Opens the general chat, and asks a question there. */
export function askAssistant({ question, label, returnView = '' }: Question = {}): void {
  window.__kxChatReturn = returnView;
  navigateTo('chat');
  if (!question) return;
  void whenDefined('sendChat').then(() => App.sendChat(question, label && label !== question ? { display: label } : undefined));
}

/** Controls with `data-kx-ask` ask the question in that attribute. */
export function installAskControls(): void {
  document.addEventListener('click', (event) => {
    const control = (event.target as Element).closest<HTMLElement>('[data-kx-ask]');
    if (!control) return;
    event.preventDefault();
    const { kxAsk: question, kxAskLabel: label = control.textContent, kxReturn: returnView } = control.dataset;
    askAssistant({ question, label: label.trim(), returnView });
  }, { capture: true });
}
