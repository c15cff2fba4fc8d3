import { App, classifyError, showError, type Record } from '../core';
import { API, readEnvelope } from '../net';
import type { WebUploadPayload } from '../pipeline';
import { accepted, createdRecord, draftOf, TITLE, type Origin, type UploadResult } from './upload';
import { messageOf, uploadFailed } from './upload-failure';

const SMALLEST_BYTES = 1000;

/** Sends a recording that the page has made. */
export async function uploadAudio(sound: Blob, seconds: number, origin?: Origin): Promise<UploadResult> {
  if (sound.size < SMALLEST_BYTES) {
    showError('too-short');
    return undefined;
  }
  const payload: WebUploadPayload = {
    blob: sound,
    title: TITLE,
    duration_sec: seconds,
    audioExt: sound.type.startsWith('audio/mp4') ? 'm4a' : 'webm',
    client_ref: origin?.clientRef ?? App._newClientRef(),
    dft: draftOf(origin),
    language: origin?.language ?? 'zh',
    metadata: JSON.stringify({ marks: origin?.marks ?? [], capture_engine: 'media_recorder' }),
  };
  return sendPageSound(payload, origin);
}

async function sendPageSound(payload: WebUploadPayload, origin?: Origin): Promise<UploadResult> {
  let record: Record;
  try {
    record = await postPageSound(payload);
  } catch (error) {
    if (await uploadFailed('web', payload, error)) return false;
    if (await wantsToSendAgain(error)) return sendPageSound(payload, origin);
    if (origin) origin.unsent = true;
    return false;
  }
  accepted(record, {
    draft: payload.dft,
    localAudio: { url: URL.createObjectURL(payload.blob), dur: payload.duration_sec },
  });
  return record;
}

async function postPageSound(payload: WebUploadPayload): Promise<Record> {
  const form = new FormData();
  form.append('client_ref', payload.client_ref);
  form.append('audio', payload.blob, `rec.${payload.audioExt}`);
  form.append('format', payload.audioExt);
  form.append('duration_sec', String(payload.duration_sec));
  form.append('metadata', payload.metadata!);
  form.append('language', payload.language);
  if (payload.dft) form.append('draft_transcript', payload.dft);
  const response = await fetch(API.records, { method: 'POST', body: form });
  const reply = await readEnvelope<Record>(response);
  if (reply.error?.code === 'BAD_REPLY') {
    // A gateway that throttles answers without the service's own words.
    throw new Error(response.status === 429 ? 'too many requests' : `HTTP ${response.status} upload failed`);
  }
  return createdRecord(reply, `上传失败 HTTP ${response.status}`);
}

/** Asked when the recording could be neither sent nor kept: it exists nowhere but here. */
function wantsToSendAgain(error: unknown): Promise<boolean> {
  return new Promise((resolve) => {
    showError(classifyError(messageOf(error)), {
      preserved: false,
      subOverride: '录音还没有上传，也没能存到本机。请清理存储空间后重试。',
      primaryLabel: '重试',
      onPrimary: () => resolve(true),
      onClose: () => resolve(false),
    });
  });
}
