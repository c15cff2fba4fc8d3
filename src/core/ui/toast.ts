import { userIsLeaving } from '../../net';
import { define, publish } from '../app';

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

/** There from the start: a screen reader reads out only changes in an element that it already knows. */
function mount(): HTMLElement {
  const element = document.createElement('div');
  element.id = 'kx-toast';
  element.role = 'status';
  document.body.append(element);
  return element;
}

/** A short message that blocks nothing; a new one takes the place of the one on screen and has its full time. */
export function toast(message: string, ms = 2400): void {
  if (userIsLeaving()) return;
  const element = document.getElementById('kx-toast') ?? mount();
  element.textContent = message;
  element.classList.add('show');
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
