/*
 * Uploads sound that the page holds as a blob. `webPayload` describes it, and `uploadAudio` sends
 * it and decides when the stored copy may go: after success, when it is too small, or once
 * `uploadFailed` has dealt with it. The result is the record, false after a failure, or undefined
 * for too little sound.
 */
import { App, classifyError, showError, type Recording } from '../core';
import { sendFromPage, type WebUploadPayload } from '../pipeline';
import { accepted, draftOf, messageOf, refuseOthers, TITLE, uploadFailed, type Origin, type UploadResult } from './upload';

/** Less than this holds no speech. */
export const SMALLEST_BYTES = 1000;

export function webPayload(sound: Blob, seconds: number, origin?: Pick<Origin, 'clientRef' | 'marks' | 'draft' | 'language'>): WebUploadPayload {
  return {
    blob: sound,
    title: TITLE,
    duration_sec: seconds,
    audioExt: sound.type.startsWith('audio/mp4') ? 'm4a' : 'webm',
    client_ref: origin?.clientRef ?? App._newClientRef(),
    dft: draftOf(origin),
    language: origin?.language ?? 'zh',
    metadata: JSON.stringify({ marks: origin?.marks ?? [], capture_engine: 'media_recorder' }),
  };
}

/** Sends a recording that the page has made. */
export async function uploadAudio(sound: Blob, seconds: number, origin?: Origin): Promise<UploadResult> {
  if (sound.size < SMALLEST_BYTES) {
    showError('too-short');
    await origin?.forgetSound();
    return undefined;
  }
  const payload = webPayload(sound, seconds, origin);
  let record: Recording;
  try {
    // Inside the `try`, so that a refusal takes the same way as a failed request.
    refuseOthers(origin);
    record = await sendFromPage(payload);
  } catch (error) {
    // Only a true answer lets the stored sound go. Otherwise it stays, and the user is offered
    // another try with the same blob and origin.
    if (await uploadFailed('web', payload, error, origin?.owner)) {
      await origin?.forgetSound();
      return false;
    }
    showError(classifyError(messageOf(error)), {
      preserved: false,
      subOverride: '录音还没有上传，也没能存到本机。请清理存储空间后重试。',
      primaryLabel: '重试',
      onPrimary: () => void App._uploadAudio(sound, seconds, origin),
    });
    return false;
  }
  accepted(record, { draft: payload.dft, localAudio: { url: URL.createObjectURL(sound), dur: seconds } });
  await origin?.forgetSound();
  return record;
}
