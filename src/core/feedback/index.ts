/*
 * Gathers the error card, error classification, loader bar and result toasts, and publishes them
 * under global names. The toasts are imported on demand, so their two functions here are thin
 * wrappers that wait for the module and then pass the call on.
 */
import { publish } from '../app';
import { fetchAhead } from '../../net/fetch-ahead';
import { showError } from './error-card';
import { classifyError, isTerminalError, TERMINAL } from './error-kinds';
import { kxLoader } from './loader-bar';

/** Fetched with the first toast, to keep the first bundle small. */
const toasts = () => fetchAhead(() => import('./result-toasts'));

/**
 * Callers get no promise and can't tell whether a toast appeared: if the module isn't there,
 * `code` is undefined and the news is dropped.
 */
export const showReadyToast = (recordId: string, hasMinutes = true) =>
  void toasts().then((code) => code?.showReadyToast(recordId, hasMinutes));
export const showFailToast = (recordId: string) => void toasts().then((code) => code?.showFailToast(recordId));

/**
 * The types are taken from the functions with typeof, so a changed signature reaches users of
 * window too.
 */
declare global {
  interface Window {
    kxClassifyError: typeof classifyError;
    kxIsTerminalError: typeof isTerminalError;
    kxTerminalErrorKinds: typeof TERMINAL;
    kxShowError: typeof showError;
    kxShowReadyToast: typeof showReadyToast;
    kxShowFailToast: typeof showFailToast;
    kxLoader: typeof kxLoader;
  }
}

export function installFeedback(): void {
  publish({
    kxClassifyError: classifyError,
    kxIsTerminalError: isTerminalError,
    kxTerminalErrorKinds: TERMINAL,
    kxShowError: showError,
    kxShowReadyToast: showReadyToast,
    kxShowFailToast: showFailToast,
    kxLoader,
  });
}
