/*
 * Shows short messages in one shared element, `#kx-toast`, created at installation or on first use
 * and then reused. Each shown message is also announced. While a user is leaving, messages are
 * dropped, so that their failing requests don't put text on the next user's screen.
 */
import { userIsLeaving } from '../../net';
import { define, publish } from '../app';
import { announce } from './announce';

declare module '../app' {
  interface AppOperations {
    _toast(message: string): void;
  }
}

declare global {
  interface Window {
    kxWalletToast: (message: string) => void;
  }
}

let hideTimer = 0;

function mount(): HTMLElement {
  const element = document.createElement('div');
  element.id = 'kx-toast';
  document.body.append(element);
  return element;
}

/** Shows a short message. A new one replaces the shown one. */
export function toast(message: string, ms = 2400): void {
  if (userIsLeaving()) return;
  const element = document.getElementById('kx-toast') ?? mount();
  element.textContent = message;
  element.classList.add('show');
  announce(message);
  // With the old timer left running, a message shown 2000 ms after another would vanish 400 ms
  // later.
  clearTimeout(hideTimer);
  hideTimer = window.setTimeout(() => element.classList.remove('show'), ms);
}

/** Removes the shown message, for events that make it wrong. */
export function endToast(): void {
  document.getElementById('kx-toast')?.classList.remove('show');
}

export function installToast(): void {
  mount();
  define({ _toast: (message) => toast(message) });
  publish({ kxWalletToast: (message) => toast(message) });
}
