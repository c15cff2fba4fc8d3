import { define, publish } from '../app';

declare module '../app' {
  interface AppOperations {
    _toast(message: string): void;
  }
}

declare global {
  interface Window {
    kxWalletToast: typeof toast;
  }
}

let hideTimer = 0;

/** A short message that blocks nothing; a new one takes the place of the one on screen. */
export function toast(message: string, ms = 2400): void {
  let element = document.getElementById('kx-toast');
  if (!element) {
    element = document.createElement('div');
    element.id = 'kx-toast';
    element.role = 'status';
    document.body.append(element);
  }
  element.textContent = message;
  element.classList.add('show');
  clearTimeout(hideTimer);
  hideTimer = window.setTimeout(() => element.classList.remove('show'), ms);
}

export function installToast(): void {
  define({ _toast: (message) => toast(message) });
  publish({ kxWalletToast: toast });
}
