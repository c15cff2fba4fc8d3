/*
 * Starts everything about updates: publishes the functions that are called through `window`, then
 * sets up the service worker, without waiting for it, and the automatic prompt.
 */
import { publish } from '../../core';
import { installAutoPrompt } from './auto-prompt';
import { kxReadApkVer } from './channel';
import { checkForUpdates } from './check';
import { installWorker, showUpdateToast } from './worker';

declare global {
  interface Window {
    __kxOtaRunCheck: typeof checkForUpdates;
    kxReadApkVer: typeof kxReadApkVer;
    __kxShowUpdateToast: typeof showUpdateToast;
  }
}

export function installUpdates(): void {
  publish({ __kxOtaRunCheck: checkForUpdates, kxReadApkVer, __kxShowUpdateToast: showUpdateToast });
  void installWorker();
  installAutoPrompt();
}
