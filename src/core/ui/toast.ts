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

/** A short message that blocks nothing; a new one takes the place of the one on screen and has its full time. */
export function toast(message: string, ms = 2400): void {
  if (userIsLeaving()) return;
  const element = document.getElementById('kx-toast') ?? mount();
  element.textContent = message;
  element.classList.add('show');
  announce(message);
  clearTimeout(hideTimer);
  hideTimer = window.setTimeout(() => element.classList.remove('show'), ms);
}

/** For news that the message contradicts. */
export function endToast(): void {
  document.getElementById('kx-toast')?.classList.remove('show');
}

export function installToast(): void {
  mount();
  define({ _toast: (message) => toast(message) });
  publish({ kxWalletToast: (message) => toast(message) });
}
