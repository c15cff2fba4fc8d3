export { follow, followRecord } from './minutes/follow-record';
export { claimNative, discardNative, isOwnerless, listAll, listedRecordings } from './uploads/native-recordings';
export { nativeNote, noteNative, recoverableRecordings, soundAddress } from './uploads/native-recordings';
export { openNotes, unendedNative } from './uploads/open-notes';
export type { SendOptions, Unsent } from './uploads/first-try';
export { uploadQueue } from './uploads/upload-queue';
export { BY_SHELL, isSafe, keptOf, UNSAVED, whereIs, type Kept, type RecordersCopy } from './uploads/kept';
export { isOwn, ownCheck, recordingOwner, UNKNOWN, unnotedOwner } from './owner';
export { pending } from './minutes/pending-queue';
export { countsAsTry, isServiceReachable } from './uploads/network';
export { postRecording } from './uploads/post-recording';
export { hasFinalMinutes, isComplete, isWorthMinutes } from './minutes/record-state';
export { transcribeAgain } from './minutes/transcribe-again';
export { rereadList } from './reread-list';
export { afterFailure, isDue } from './uploads/retry-policy';
export { concernsAll, messageOf, uploadError, stopAfter, verdictOf, type Verdict } from './uploads/verdict';
export { createdRecord, type UploadReply } from './uploads/created-record';
export { DRAFT_LENGTH, RecorderBusy } from './uploads/send';
export { soundFile } from './uploads/sound-file';
export type * from './types';
export { checkUploadable, reasonAgainstUpload } from './uploads/upload-limits';
export { PAGE_MINIMUM_BYTES, SHELL_MINIMUM, UPLOAD_LIMITS } from './uploads/upload-limits';
export { totalSeconds } from './minutes/waiting-time';

import { installUploadQueue } from './uploads/upload-queue';
import { installPendingQueue } from './minutes/pending-queue';

export function installPipeline(): void {
  installUploadQueue();
  installPendingQueue();
}
