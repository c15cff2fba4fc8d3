import { kxConfirmDialog, type ConfirmDialogOptions } from './confirm-dialog';

/** Asks for a confirmation, and resolves with the answer. */
export const confirmed = (options: ConfirmDialogOptions): Promise<boolean> =>
  new Promise((resolve) => kxConfirmDialog({ ...options, onOk: () => resolve(true), onCancel: () => resolve(false) }));
