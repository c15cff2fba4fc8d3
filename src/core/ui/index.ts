export { announce } from './announce';
export { kxConfirmDialog } from './confirm-dialog';
export { noteChange } from './double-tap';
export { focusHeading } from './focus';
export { icon, iconInText, type IconName } from './icons';
export { closesOnBack, hasOverlay, isInOverlay, LAYER, openOverlay, type Overlay } from './overlay';
export { opener } from './opener';
export { toast } from './toast';
export { topButton } from './top-button';

import { define, publish } from '../app';
import { kxConfirmDialog } from './confirm-dialog';
import { installDoubleTap } from './double-tap';
import { opener } from './opener';
import { installToast } from './toast';
import { installTranslatedTexts } from './translated-texts';

/**
 * Merged into the existing interface, so that `App.showHelp()` type-checks wherever it is called,
 * as by the help key.
 */
declare module '../app' {
  interface AppOperations {
    showHelp(): void;
    /** Shows the welcome to a new user. */
    showOnboarding(): void;
  }
}

export function installUi(): void {
  installDoubleTap();
  installToast();
  installTranslatedTexts();
  publish({ kxConfirmDialog });
  // Only the loading functions are registered, so the code of the help and the welcome isn't
  // fetched before it is asked for. As that may take a while, `opener` drops the opening if the
  // user has gone to another place or a sheet has opened or closed meanwhile.
  define({
    showHelp: opener(() => import('./help').then(({ showHelp }) => showHelp)),
    showOnboarding: opener(() => import('./welcome').then(({ showWelcome }) => showWelcome)),
  });
}
