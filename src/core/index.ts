export { afterPaint } from './moments/after-paint';
export { App, define, publish, whenDefined, type AppOperations } from './app';
export { navigateBack } from './places/back-stack';
export { closeTopOverlay } from './places/close-top-overlay';
export { $, $$, viewElement } from './dom';
export { emit, on, type AppEvents } from './events';
export * from './text/format';
export { kxMaskPhone, phoneNumber } from './text/phone';
export { latest } from './service-data/latest';
export { fetchAhead } from '../net/fetch-ahead';
export { activeView, navigateTo } from './places/navigation';
export * from './records';
export { showError } from './feedback/error-card';
export { classifyError, isTerminalError } from './feedback/error-kinds';
export { withLoaderBar } from './feedback/loader-bar';
export { showFailToast, showReadyToast } from './feedback';
export { firstAnswers } from './start/boot';
export { onShortcut } from './ui/shortcuts';
export { telemetry } from './telemetry/telemetry';
export * from './ui';
export { allViews, defineView, viewOf, type ViewDescription, type Visit } from './places/views';

import { installBackKey } from './places/back-key';
import { installBackStack } from './places/back-stack';
import { installBoot } from './start/boot';
import { installFeedback } from './feedback';
import { installFileChoice } from './device/file-choice';
import { installMissingParts } from './start/missing-parts';
import { installNavigation } from './places/navigation';
import { watchForUnshown } from './places/unshown';
import { installRecordsStore } from './records';
import { installTelemetry } from './telemetry/telemetry';
import { whenRateLimited } from '../net';
import { installUi, toast } from './ui';

/**
 * The steps run one after another and none is awaited, so an exception in one leaves all later
 * ones uninstalled. Importing this module already has an effect before this call: the loader bar
 * appends its element to document.body, which must exist by then.
 */
export function installCore(): void {
  installTelemetry();
  installUi();
  installMissingParts();
  installFileChoice();
  // Publishes the feedback functions, but doesn't load the toast module. That module starts
  // listening to 'view-entered' only once the first toast has fetched it.
  installFeedback();
  installNavigation();
  watchForUnshown();
  installBackStack();
  installBackKey();
  installRecordsStore();
  installBoot();
  // The net module only hands over a message, and the choice to show it as a toast is made here.
  // The toast comes from the UI, which has been installed above.
  whenRateLimited((message) => toast(message, 2600));
}
