import { App, type Recording } from '../../core';
import { absoluteApi, APP_KEY, FIRST_API, KestroAuth, loadTokens, readEnvelope, ServiceError, type ApiEnvelope } from '../../net';
import { injected } from '../../shell';
import type { ToSend } from './offline-store';
import { isOwn } from '../owner';
import { longestMs, postRecording, withRenewal } from './post-recording';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

// Sends a recording, for the first time or again. What comes back is the record that the service has made of it, or a
// ServiceError that tells the service's own refusal from a gateway's page.

/** What the service takes as a draft transcript. */
export const DRAFT_LENGTH = 20_000;

declare module '../../core/app' {
  interface AppOperations {
    /** Has the shell finish one of its recordings; rejects while it can't, with `RecorderBusy` when it has to wait for another. */
    _finishNative(id: string): Promise<void>;
  }
}

/** The shell still records, or saves, something else. */
export class RecorderBusy extends Error {}

/** The signal ends an upload by the page; the shell's can't be ended. */
export function sendUpload(item: ToSend, signal: AbortSignal): Promise<Recording> {
  return item.type === 'web' ? sendFromPage(item.payload, item.userId, signal) : sendFromShell(item.payload, item.userId);
}

/** Sends a recording that the page holds, to its owner's account alone. */
async function sendFromPage(recording: WebUploadPayload, owner: string | undefined, signal: AbortSignal): Promise<Recording> {
  const { blob, audioExt = 'webm', language, client_ref, dft, metadata } = recording;
  if (!blob) throw new Error('no blob in payload');
  const form = new FormData();
  if (client_ref) form.append('client_ref', client_ref);
  form.append('audio', blob, `rec.${audioExt}`);
  form.append('format', audioExt);
  form.append('duration_sec', String(recording.duration_sec || 0));
  if (metadata) form.append('metadata', metadata);
  form.append('language', /^[a-z]{2,3}$/.test(language) ? language : 'zh');
  if (dft) form.append('draft_transcript', dft.slice(0, DRAFT_LENGTH));
  return createdRecord(await postRecording(form, { owner, signal }));
}

/** The record of an accepted upload. */
async function createdRecord(response: Response, status = response.status): Promise<Recording> {
  const reply = await readEnvelope<Recording>(response);
  if (reply.ok && reply.data?.id) return reply.data;
  throw refusalOf(reply, status);
}

/** What a gateway says of the request. With any other status it only says that the service is out of reach. */
const GATEWAY_WORDS: { [status: number]: string } = { 413: '服务器限制了文件大小', 429: '请求过于频繁' };

/** Why an upload wasn't accepted. */
export function refusalOf({ error }: ApiEnvelope, status: number): ServiceError {
  const { code = '', message, retryAfter } = error ?? {};
  const reason = message || code;
  if (!reason || code === 'BAD_REPLY') return new ServiceError(GATEWAY_WORDS[status] ?? `HTTP ${status}`, status);
  return new ServiceError(retryAfter === undefined ? reason : `${reason} (retry-after: ${retryAfter})`, status, code);
}

/** Has the shell send one of its own recordings. It may never answer: see `longestUploadMs`. */
async function sendFromShell(recording: NativeUploadPayload, owner?: string): Promise<Recording> {
  const shell = injected();
  if (!shell?.uploadRecording) throw new Error('native bridge missing');
  if (recording.unfinished) await App._finishNative(recording.id);
  const { id, format = 'wav', client_ref, dft, capture_recovered = false, segment_count = 0 } = recording;
  await KestroAuth.freshAccess().catch(() => undefined);
  const fields = {
    format,
    duration_sec: String(recording.duration_sec || 0),
    language: 'zh',
    ...(client_ref && { client_ref }),
    metadata: recording.metadata
      ?? JSON.stringify({ client_session_id: id || '', capture_engine: 'native_android', capture_recovered, segment_count }),
    ...(dft && { draft_transcript: dft.slice(0, DRAFT_LENGTH) }),
  };
  const { status, body } = await withRenewal(async () => {
    if (!isOwn(owner)) throw new Error('aborted: another account is signed in');
    const { access } = loadTokens();
    const headers = { 'X-App-Key': APP_KEY, ...(access && { Authorization: `Bearer ${access}` }) };
    // A shell without a network answers with status 0, which no response can have.
    return (await shell.uploadRecording!(id, absoluteApi(FIRST_API.records).href, headers, fields)) ?? { status: 0, body: undefined };
  });
  return createdRecord(new Response(body), status);
}

/** What a second of sound takes when the shell doesn't tell the size. */
const BYTES_PER_SECOND = 8000;

/** The shell doesn't tell how far its upload has come, so that the size decides how long it may take. */
export function longestUploadMs({ size_bytes, duration_sec }: Pick<NativeUploadPayload, 'size_bytes' | 'duration_sec'>): number {
  return longestMs(size_bytes || duration_sec * BYTES_PER_SECOND || 0);
}
