export { openChoiceSheet, type ChoiceItem, type ChoiceSheetOptions } from './choice-sheet';
export { kxConfirmDialog, type ConfirmDialogOptions } from './confirm-dialog';
export { followNewest } from './follow-newest';
export { icon, type IconName } from './icons';
export { languages, type LanguageEntry } from './languages';
export { LAYER, openOverlay, type Overlay, type OverlayOptions } from './overlay';
export { openSheet, type Sheet, type SheetHead, type SheetOptions } from './sheet';
export { toast } from './toast';

import { installChoiceSheet } from './choice-sheet';
import { installConfirmDialog } from './confirm-dialog';
import { installFrameParts } from './frame-parts';
import { installSheet } from './sheet';
import { showShareNotice } from './share-notice';
import { installToast } from './toast';

export function installUi(): void {
  installToast();
  installConfirmDialog();
  installSheet();
  installChoiceSheet();
  installFrameParts();
  showShareNotice();
}
