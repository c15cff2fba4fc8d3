/*
 * Uploads a recording that the shell holds, through the shell's own client, so the sound doesn't
 * pass through this page's code. `uploadNative` makes sure that one recording is sent once at a
 * time, and `sendNative` checks the limits, builds the payload and reports the outcome.
 * `postNative` makes the request and turns a bad reply into an error, which `sendNative` hands to
 * `uploadFailed`. The result is the record, or false when nothing was accepted.
 */
import { showError, telemetry, type Record } from '../core';
import { absoluteApi, API, APP_KEY, KestroAuth, loadTokens, type ApiEnvelope } from '../net';
import { checkUploadable, type NativeUploadPayload } from '../pipeline';
import { fileAddress, injected, type NativeRecordingInfo } from '../shell';
import { clientRefOf, forgetClientRef } from './client-refs';
import { accepted, createdRecord, draftOf, TITLE, type Origin, type UploadResult } from './upload';
import { messageOf, uploadFailed } from './upload-failure';

/**
 * Uploads under way by the shell's recording id. An entry goes when its upload settles, so a later
 * call can try again.
 */
const sending = new Map<string, Promise<UploadResult>>();

/** True while this page has the shell send that recording. */
export const isSending = (nativeId: string) => sending.has(nativeId);

/** Has the shell send one of its recordings; a second call for the same one waits for the first. */
export function uploadNative(id: string, seconds: number, info: NativeRecordingInfo = {}, origin?: Origin): Promise<UploadResult> {
  // While an upload runs, the other arguments of a second call are ignored: it gets the result of
  // the first.
  let upload = sending.get(id);
  if (!upload) {
    // `finally` runs its callback later, never at once, so the entry is set below before it can be
    // deleted, even if the limit check ends the upload immediately.
    upload = sendNative(id, seconds, info, origin).finally(() => sending.delete(id));
    sending.set(id, upload);
  }
  return upload;
}

async function sendNative(id: string, seconds: number, info: NativeRecordingInfo, origin?: Origin): Promise<UploadResult> {
  // Checked before a payload exists: a recording over the limit isn't handed to `uploadFailed`.
  const overLimit = checkUploadable(seconds, info.sizeBytes);
  if (overLimit) {
    telemetry('rec_over_limit_blocked', 'warn', overLimit.text, { durSec: seconds, sizeBytes: info.sizeBytes });
    showError('rate-limited', { detail: overLimit.text });
    return false;
  }
  const payload: NativeUploadPayload = {
    id,
    title: TITLE,
    duration_sec: seconds,
    client_ref: clientRefOf(id, origin?.clientRef),
    dft: draftOf(origin),
    format: info.ext || 'wav',
    capture_recovered: info.captureRecovered === true,
    segment_count: info.segmentCount ?? 0,
    metadata: JSON.stringify(nativeMetadata(id, info, origin?.marks ?? [])),
  };
  const { peakAbs, peakDb, rmsDb, sizeBytes } = info;
  telemetry('upload_attempt', 'info', 'POST /records', { recId: id, durSec: seconds, peakAbs, peakDb, rmsDb, sizeBytes });
  const started = Date.now();
  let record: Record;
  try {
    record = await postNative(payload, info);
  } catch (error) {
    telemetry('upload_fail', 'error', messageOf(error).slice(0, 300), { tookMs: Date.now() - started });
    // The whole payload goes along, with the same `client_ref` that was just used.
    await uploadFailed('native', payload, error);
    return false;
  }
  telemetry('upload_success', 'info', 'records returned ok', { tookMs: Date.now() - started });
  // Forgotten only once a record has come back. After a failure it is left alone.
  forgetClientRef(id);
  accepted(record, { nativeId: id, draft: payload.dft, localAudio: localAudioOf(info) });
  return record;
}

/**
 * Levels that weren't measured are sent as null, because 0 dB would be a real level. Counts, rates
 * and ratios fall back to 0.
 */
function nativeMetadata(id: string, info: NativeRecordingInfo, marks: number[]): object {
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

async function postNative(payload: NativeUploadPayload, info: NativeRecordingInfo): Promise<Record> {
  // The shell's own client knows nothing of tokens; after hours in the background the stored one has expired.
  const access = await KestroAuth.freshAccess().catch(() => loadTokens().access);
  const headers: { [name: string]: string } = { 'X-App-Key': APP_KEY };
  if (access) headers.Authorization = `Bearer ${access}`;
  // The form fields are strings, hence the converted duration. An empty draft is left out
  // altogether. Without a shell the result is undefined, and the check below throws.
  const result = await injected()?.uploadRecording?.(payload.id, absoluteApi(API.records).href, headers, {
    format: payload.format!,
    duration_sec: String(payload.duration_sec),
    language: 'zh',
    client_ref: payload.client_ref,
    metadata: payload.metadata!,
    ...(payload.dft && { draft_transcript: payload.dft }),
  });
  if (!result?.ok) throw new Error(`HTTP ${result?.status} — ${(result?.body ?? '').slice(0, 200)}`);
  const reply = readReply(result.body);
  // A reply can arrive with a good HTTP status and still say `ok: false`. The message "Empty
  // transcript" is replaced by advice with the measured levels; other refusals are left to
  // `createdRecord`.
  if (!reply.ok && /empty\s*transcript/i.test(reply.error?.message ?? '')) throw new Error(nothingHeard(payload.duration_sec, info));
  return createdRecord(reply, '上传失败');
}

/**
 * An empty body counts as `{}`, which has no `ok`, so it isn't taken for a success. A body that
 * isn't JSON is quoted up to 200 characters.
 */
function readReply(body: string): ApiEnvelope<Record> {
  try {
    return JSON.parse(body || '{}') as ApiEnvelope<Record>;
  } catch {
    throw new Error(`非 JSON 响应: ${body.slice(0, 200)}`);
  }
}

/**
 * A peak of -18.26 is shown as "-18.3dB", and a decibel value that is missing as "?dB".
 */
function nothingHeard(seconds: number, { peakAbs, peakDb, rmsDb }: NativeRecordingInfo): string {
  const decibels = (value?: number) => `${value?.toFixed(1) ?? '?'}dB`;
  return '音频里没识别到说话内容。请靠近麦克风、说慢一点、声音大一点再试。'
    + `\n\n诊断：peak=${peakAbs} (${decibels(peakDb)})  rms=${decibels(rmsDb)}  时长=${seconds.toFixed(1)}s`;
}

function localAudioOf({ uri, path, durationSec = 0 }: NativeRecordingInfo): { url: string; dur: number } | null {
  const address = uri || (path && `file://${path}`);
  return address ? { url: fileAddress(address), dur: durationSec } : null;
}
