/*
 * Describes sound recorded by the page in the form that the upload queue takes. A recording that
 * has just ended is also uploaded from here, while page recovery only borrows the payload and
 * queues it itself.
 */
import { showError } from '../../core';
import { newKey } from '../../net';
import { PAGE_MINIMUM_BYTES, type WebUploadPayload } from '../../pipeline';
import { cutLiveText, TITLE, upload, type Origin, type UploadResult } from '../upload';

/** `recordedAt`: the end of a recording that an ended page has left. */
type PayloadOrigin = Pick<Origin, 'clientRef' | 'marks' | 'liveText' | 'language'> & { recordedAt?: Date };

/**
 * Without an origin, the payload gets a new key and no marks. An undefined `recorded_at` is left
 * out of the JSON.
 */
export function webPayload(sound: Blob, seconds: number, origin?: PayloadOrigin): WebUploadPayload {
  return {
    blob: sound,
    title: TITLE,
    duration_sec: seconds,
    audioExt: sound.type.startsWith('audio/mp4') ? 'm4a' : 'webm',
    client_ref: origin?.clientRef ?? newKey(),
    dft: cutLiveText(origin?.liveText),
    language: origin?.language ?? 'zh',
    metadata: JSON.stringify({ marks: origin?.marks ?? [], capture_engine: 'media_recorder', recorded_at: origin?.recordedAt }),
  };
}

/** Uploads a recording made by the page. */
export async function uploadAudio(sound: Blob, seconds: number, origin?: Origin): Promise<UploadResult> {
  if (sound.size < PAGE_MINIMUM_BYTES) {
    showError('too-short');
    origin?.copy?.drop();
    return undefined;
  }
  return upload('web', webPayload(sound, seconds, origin), {
    owner: origin?.owner,
    copy: origin?.copy,
    // A function, so the object URL, which keeps the sound in memory, is created only when it is
    // called.
    localAudio: () => ({ url: URL.createObjectURL(sound), dur: seconds }),
  });
}
