import { showError } from '../../core';
import { newKey } from '../../net';
import type { WebUploadPayload } from '../../pipeline';
import { draftOf, TITLE, upload, type Origin, type UploadResult } from '../upload';

/** Less than this holds no speech. */
export const SMALLEST_BYTES = 1000;

export function webPayload(sound: Blob, seconds: number, origin?: Pick<Origin, 'clientRef' | 'marks' | 'draft' | 'language'>): WebUploadPayload {
  return {
    blob: sound,
    title: TITLE,
    duration_sec: seconds,
    audioExt: sound.type.startsWith('audio/mp4') ? 'm4a' : 'webm',
    client_ref: origin?.clientRef ?? newKey(),
    dft: draftOf(origin),
    language: origin?.language ?? 'zh',
    metadata: JSON.stringify({ marks: origin?.marks ?? [], capture_engine: 'media_recorder' }),
  };
}

/** Sends a recording that the page has made. */
export async function uploadAudio(sound: Blob, seconds: number, origin?: Origin): Promise<UploadResult> {
  if (sound.size < SMALLEST_BYTES) {
    showError('too-short');
    origin?.copy?.drop();
    return undefined;
  }
  return upload('web', webPayload(sound, seconds, origin), {
    owner: origin?.owner,
    copy: origin?.copy,
    localAudio: () => ({ url: URL.createObjectURL(sound), dur: seconds }),
  });
}
