import { publish } from '../app';
import { showError } from './error-card';
import { classifyError, isTerminalError, TERMINAL } from './error-kinds';
import { kxLoader } from './loader-bar';
import { showFailToast, showReadyToast } from './result-toasts';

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
