export { kxConfirmDialog, type ConfirmDialogOptions } from './confirm-dialog';
export { followNewest } from './follow-newest';
export { icon, type IconName } from './icons';
export { LAYER, openOverlay, type Overlay, type OverlayOptions } from './overlay';
export { openSheet, type Sheet, type SheetHead, type SheetOptions } from './sheet';
export { toast } from './toast';

import { installConfirmDialog } from './confirm-dialog';
import { installSheet } from './sheet';
import { installToast } from './toast';

export function installUi(): void {
  installToast();
  installConfirmDialog();
  installSheet();
}
