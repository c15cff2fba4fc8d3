import { publish } from '../core';
import { whenUserLeaves } from '../net';
import { recoverFromPages } from './in-page/page-recovery';
import { recoverByHand, recoverFromShell, recoverLater } from './in-shell/shell-recovery';

// Finishes and uploads the recordings of a killed page or app at the next start, without asking.

const FIRST_RUN_MS = 2500;

declare global {
  interface Window {
    __kxShowNativeRecovery: typeof recoverByHand;
    __kxAutoFinalizeRecoverable: typeof recoverFromShell;
    __kxNativeRecoveryCheck: typeof recoverFromShell;
  }
}

export function installRecovery(): void {
  publish({
    __kxShowNativeRecovery: recoverByHand,
    __kxAutoFinalizeRecoverable: recoverFromShell,
    __kxNativeRecoveryCheck: recoverFromShell,
  });
  setTimeout(() => {
    void recoverFromShell();
    void recoverFromPages();
  }, FIRST_RUN_MS);
  // The shell may also have recordings of the next user.
  whenUserLeaves(recoverLater);
}
