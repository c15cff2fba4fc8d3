export { offlineQueue } from './offline-queue';
export { pending } from './pending-queue';
export type * from './types';
export { checkUploadable, readyClaimReject, UPLOAD_LIMITS, type OverLimit } from './upload-limits';
