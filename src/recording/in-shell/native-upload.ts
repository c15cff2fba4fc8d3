/*
 * Turns a recording held by the shell into an upload request and reports the outcome. uploadNative
 * first checks the limits, then has nativePayload build the request, and passes it to the shared
 * upload with the owner. Building the request also writes the recording's note, which a later page
 * reads to repeat the upload under the same key.
 */
import { showError, telemetry } from '../../core';
import { newKey } from '../../net';
import { checkUploadable, nativeNote, noteNative, recordingOwner, soundAddress } from '../../pipeline';
import type { LocalAudio, NativeUploadPayload } from '../../pipeline';
import type { NativeRecordingInfo } from '../../shell';
import { cutLiveText, TITLE, upload, type Origin, type UploadResult } from '../upload';

/** Makes the shell upload one of its recordings. */
export async function uploadNative(
  id: string,
  seconds: number,
  info: NativeRecordingInfo = {},
  origin?: Partial<Origin>,
): Promise<UploadResult> {
  // Refusing here, before nativePayload runs, leaves the recording's note as it was.
  const overLimit = checkUploadable(seconds, info.sizeBytes);
  if (overLimit) {
    telemetry('rec_over_limit_blocked', 'warn', overLimit.text, { durSec: seconds, sizeBytes: info.sizeBytes });
    showError('rate-limited', { detail: overLimit.text });
    return false;
  }
  const { payload, owner } = nativePayload(id, seconds, info, origin);
  const { peakAbs, peakDb, rmsDb, sizeBytes } = info;
  telemetry('upload_attempt', 'info', 'POST /records', { recId: id, durSec: seconds, peakAbs, peakDb, rmsDb, sizeBytes });
  const started = Date.now();
  // The sound's address is passed as a function, so it is worked out when upload asks for it. If
  // upload throws, neither the success nor the failure event below is sent.
  const record = await upload('native', payload, { owner, localAudio: () => localAudioOf(info) });
  const tookMs = Date.now() - started;
  if (record) telemetry('upload_success', 'info', 'records returned ok', { tookMs });
  else telemetry('upload_fail', 'error', 'records returned failure', { tookMs });
  return record;
}

/**
 * Not a pure builder: each call stores the note with hasEnded set. An existing note wins over the
 * origin for key, owner and marks, so a repeat keeps its client_ref. Without a note, an origin
 * that has no owner leaves the owner undefined; the present one is used only when there is no
 * origin. For a recording without an origin, recorded_at is its end: startedAt 1,000,000 and 60
 * seconds give 1,060,000 ms.
 */
export function nativePayload(id: string, seconds: number, info: NativeRecordingInfo, origin?: Partial<Origin>) {
  // A killed page has stored the upload key and the owner.
  const note = nativeNote(id) ?? {
    clientRef: origin?.clientRef ?? newKey(),
    owner: origin ? origin.owner : recordingOwner(),
    marks: origin?.marks,
  };
  // Captions go the other way round: the live session's text comes before the stored one, which
  // may be older.
  const liveText = cutLiveText(origin?.liveText ?? note.liveText);
  // The page may be killed during the upload: the next one repeats it with the same data.
  noteNative(id, { ...note, liveText, hasEnded: true });
  const { clientRef, owner, marks = [] } = note;
  const payload: NativeUploadPayload = {
    id,
    title: TITLE,
    duration_sec: seconds,
    client_ref: clientRef,
    dft: liveText,
    format: info.ext || 'wav',
    capture_recovered: info.captureRecovered === true,
    segment_count: info.segmentCount ?? 0,
    size_bytes: info.sizeBytes,
    metadata: JSON.stringify({
      ...metadataOf(id, info, marks),
      // Without its session, it is the recording of an ended page, whose upload may come days later.
      recorded_at: !origin && info.startedAt ? new Date(info.startedAt + seconds * 1000) : undefined,
    }),
  };
  return { payload, owner };
}

/**
 * Missing levels become null, since 0 dB would be a real level; missing counts and ratios become
 * 0.
 */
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
