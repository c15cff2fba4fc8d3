import { publish } from '../../core';
import { installAutoPrompt } from './auto-prompt';
import { checkForUpdates } from './check';
import { installWorker } from './worker';

declare global {
  interface Window {
    __kxOtaRunCheck: typeof checkForUpdates;
  }
}

export function installUpdates(): void {
  publish({ __kxOtaRunCheck: checkForUpdates });
  void installWorker();
  installAutoPrompt();
}
