import { emit, showError, telemetry, type Recording } from '../../core';
import { newKey, within } from '../../net';
import { checkUploadable, LATE_MS, longestUploadMs, nativeNote, noteNative, offlineQueue, recordingOwner, sendFromShell, soundAddress, type LocalAudio, type NativeUploadPayload } from '../../pipeline';
import type { NativeRecordingInfo } from '../../shell';
import { accepted, draftOf, messageOf, TITLE, uploadFailed, type Origin, type UploadResult } from '../upload';

const sending = new Map<string, Promise<UploadResult>>();

/** Has the shell send one of its recordings; a second call for the same one waits for the first. */
export function uploadNative(id: string, seconds: number, info: NativeRecordingInfo = {}, origin?: Origin): Promise<UploadResult> {
  let upload = sending.get(id);
  if (!upload) {
    upload = send(id, seconds, info, origin).finally(() => sending.delete(id));
    sending.set(id, upload);
  }
  return upload;
}

const late = () => new Promise<undefined>((resolve) => setTimeout(resolve, LATE_MS));

async function send(id: string, seconds: number, info: NativeRecordingInfo, origin?: Origin): Promise<UploadResult> {
  const overLimit = checkUploadable(seconds, info.sizeBytes);
  if (overLimit) {
    telemetry('rec_over_limit_blocked', 'warn', overLimit.text, { durSec: seconds, sizeBytes: info.sizeBytes });
    showError('rate-limited', { detail: overLimit.text });
    return false;
  }
  // It had refused the end of this one, and the queue has had it finished meanwhile.
  if (await offlineQueue.isSendingNative(id)) return undefined;
  const { payload, owner } = nativePayload(id, seconds, info, origin);
  const { peakAbs, peakDb, rmsDb, sizeBytes } = info;
  telemetry('upload_attempt', 'info', 'POST /records', { recId: id, durSec: seconds, peakAbs, peakDb, rmsDb, sizeBytes });
  const started = Date.now();
  const arrived = (record: Recording) => {
    telemetry('upload_success', 'info', 'records returned ok', { tookMs: Date.now() - started });
    accepted(record, owner, { nativeId: id, draft: payload.dft, localAudio: localAudioOf(info) });
    // It may have waited there until the shell had finished it.
    void offlineQueue.removeNative(id);
    emit('offline-changed');
    return record;
  };
  const sent = sendFromShell(payload, owner);
  const answer = within(longestUploadMs(payload), sent);
  try {
    const record = await Promise.race([answer, late()]);
    if (record) return arrived(record);
    await offlineQueue.enqueue('native', payload, { owner, underWay: answer });
    void sent.then(arrived).catch(() => undefined);
    return false;
  } catch (error) {
    telemetry('upload_fail', 'error', messageOf(error).slice(0, 300), { tookMs: Date.now() - started });
    await uploadFailed('native', payload, error, { owner });
    // An answer may still come after it was given up.
    void sent.then(arrived).catch(() => undefined);
    return false;
  }
}

export function nativePayload(id: string, seconds: number, info: NativeRecordingInfo, origin?: Origin): { payload: NativeUploadPayload; owner?: string } {
  // A killed page has left its key and its owner behind.
  const note = nativeNote(id) ?? { clientRef: origin?.clientRef ?? newKey(), owner: origin ? origin.owner : recordingOwner(), marks: origin?.marks };
  noteNative(id, note);
  const { clientRef, owner, marks = [] } = note;
  const payload = {
    id,
    title: TITLE,
    duration_sec: seconds,
    client_ref: clientRef,
    dft: draftOf(origin),
    format: info.ext || 'wav',
    capture_recovered: info.captureRecovered === true,
    segment_count: info.segmentCount ?? 0,
    size_bytes: info.sizeBytes,
    metadata: JSON.stringify(metadataOf(id, info, marks)),
  };
  return { payload, owner };
}

function metadataOf(id: string, info: NativeRecordingInfo, marks: readonly number[]): object {
  return {
    client_session_id: id,
    capture_engine: 'native_android',
    capture_recovered: info.captureRecovered === true,
    segment_count: info.segmentCount ?? 0,
    sample_rate: info.sampleRate ?? 0,
    peak_db: info.peakDb ?? null,
    rms_db: info.rmsDb ?? null,
    clipping_ratio: info.clippingRatio ?? 0,
    zero_ratio: info.zeroRatio ?? 0,
    marks,
  };
}

function localAudioOf(info: NativeRecordingInfo): LocalAudio | null {
  const url = soundAddress(info);
  return url ? { url, dur: info.durationSec ?? 0 } : null;
}
