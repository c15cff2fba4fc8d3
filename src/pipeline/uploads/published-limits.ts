import { publish } from '../../core';
import { checkUploadable, readyClaimReject, UPLOAD_LIMITS } from './upload-limits';

// What scripts outside the bundle ask about uploads.

const STOP_REASONS = ['录音太短', '没收到声音', '失败'];

/** Why a stop ended without an upload; null when the upload was entered. Other texts of the status line are older. */
function stopPlaceholderReason(uploadReached: boolean, statusLine = ''): string | null {
  if (uploadReached === true) return null;
  return STOP_REASONS.find((reason) => reason === statusLine.trim()) ?? '这段录音没有上传';
}

/** True when every file of an import has arrived or failed. */
export function importBatchSettled(states: string[] = []): boolean {
  return states.length > 0 && states.every((state) => state === 'done' || state === 'failed' || state.endsWith('_failed'));
}

declare global {
  interface Window {
    __kxUploadLimits: () => typeof UPLOAD_LIMITS;
    __kxCheckUploadable: typeof checkUploadable;
    __kxReadyClaimReject: typeof readyClaimReject;
    __kxStopPlaceholderReason: typeof stopPlaceholderReason;
    __kxImportBatchSettled: typeof importBatchSettled;
  }
}

export function publishUploadLimits(): void {
  publish({
    __kxUploadLimits: () => UPLOAD_LIMITS,
    __kxCheckUploadable: checkUploadable,
    __kxReadyClaimReject: readyClaimReject,
    __kxStopPlaceholderReason: stopPlaceholderReason,
    __kxImportBatchSettled: importBatchSettled,
  });
}
