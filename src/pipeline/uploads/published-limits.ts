import { publish } from '../../core';
import { checkUploadable, reasonAgainstUpload, UPLOAD_LIMITS } from './upload-limits';

// Upload rules for scripts outside the bundle.

const STOP_REASONS = ['录音太短', '没收到声音', '失败'];

/** The reason why a stopped recording wasn't uploaded; null when it was. Unknown texts of the status line get a general one. */
function stopPlaceholderReason(uploadReached: boolean, statusLine = ''): string | null {
  if (uploadReached === true) return null;
  return STOP_REASONS.find((reason) => reason === statusLine.trim()) ?? '这段录音没有上传';
}

/** True when every file of an import is done or has failed. */
export function importBatchSettled(states: string[] = []): boolean {
  return states.length > 0 && states.every((state) => state === 'done' || state === 'failed' || state.endsWith('_failed'));
}

declare global {
  interface Window {
    __kxUploadLimits: () => typeof UPLOAD_LIMITS;
    __kxCheckUploadable: typeof checkUploadable;
    __kxReadyClaimReject: typeof reasonAgainstUpload;
    __kxStopPlaceholderReason: typeof stopPlaceholderReason;
    __kxImportBatchSettled: typeof importBatchSettled;
  }
}

export function publishUploadLimits(): void {
  publish({
    __kxUploadLimits: () => UPLOAD_LIMITS,
    __kxCheckUploadable: checkUploadable,
    __kxReadyClaimReject: reasonAgainstUpload,
    __kxStopPlaceholderReason: stopPlaceholderReason,
    __kxImportBatchSettled: importBatchSettled,
  });
}
