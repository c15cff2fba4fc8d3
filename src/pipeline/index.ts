export { follow, followRecord } from './follow-record';
export { offlineQueue, recordingOwner } from './offline-queue';
export { pending } from './pending-queue';
export { hasMinutes, stateOf } from './record-state';
export { reprocess } from './reprocess';
export { DRAFT_LENGTH, sendFromPage, sendFromShell } from './resend';
export type * from './types';
export { checkUploadable, readyClaimReject, UPLOAD_LIMITS, type OverLimit } from './upload-limits';

import { installOfflineQueue } from './offline-queue';
import { installPendingQueue } from './pending-queue';
import { installUploadLimits } from './upload-limits';

export function installPipeline(): void {
  installUploadLimits();
  installOfflineQueue();
  installPendingQueue();
}
