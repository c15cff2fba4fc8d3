import { publish } from '../app';
import { fetchAhead } from '../../net/fetch-ahead';
import { showError } from './error-card';
import { classifyError, isTerminalError, TERMINAL } from './error-kinds';
import { kxLoader } from './loader-bar';

/** Fetched with the first news: the first screen has none. */
const tell = (how: 'showReadyToast' | 'showFailToast') => (recordId: string) => void fetchAhead(() => import('./result-toasts')).then((toasts) => toasts?.[how](recordId));

export const showReadyToast = tell('showReadyToast');
export const showFailToast = tell('showFailToast');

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
