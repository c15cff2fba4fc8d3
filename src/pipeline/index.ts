export { follow, followRecord } from './follow-record';
export { discardNative, latestNative, listedRecordings, nativeNote, noteNative, recoverableRecordings, soundAddress } from './native-recordings';
export { offlineQueue } from './offline-queue';
export { heldIds, isRefused } from './offline-store';
export { isOwn, ownCheck, recordingOwner } from './owner';
export { pending } from './pending-queue';
export { postRecording } from './post-recording';
export { isWorthMinutes } from './record-state';
export { rereadList } from './reread-list';
export { afterFailure, isDue, reasonOf, verdictOf } from './retry-policy';
export { DRAFT_LENGTH, longestUploadMs, RecorderBusy, refusalOf, sendFromPage, sendFromShell } from './send';
export { soundFile } from './sound-file';
export type * from './types';
export { checkUploadable, readyClaimReject, UPLOAD_LIMITS, type OverLimit } from './upload-limits';
export { totalSeconds } from './waiting-time';

import { installOfflineQueue } from './offline-queue';
import { installPendingQueue } from './pending-queue';

export function installPipeline(): void {
  installOfflineQueue();
  installPendingQueue();
}
