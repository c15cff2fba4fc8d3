import type { Recording } from '../core';
import { absoluteApi, API, APP_KEY, KestroAuth, loadTokens, readEnvelope, type ApiEnvelope } from '../net';
import { injected } from '../shell';
import type { OfflineUpload } from './offline-store';
import type { NativeUploadPayload, WebUploadPayload } from './types';

/** What the service takes as a draft transcript. */
export const DRAFT_LENGTH = 20_000;

/** Sends a stored recording once more; rejects with the service's own message when it was not accepted. */
export function resend(item: OfflineUpload): Promise<Recording> {
  return item.type === 'web' ? sendFromPage(item.payload) : sendFromShell(item.payload);
}

/** Sends a recording that the page holds. The record that the service has made of it, else an error with its words. */
export async function sendFromPage(recording: WebUploadPayload): Promise<Recording> {
  const { blob, audioExt = 'webm', language, client_ref, dft, metadata } = recording;
  if (!blob) throw new Error('no blob in payload');
  const form = new FormData();
  form.append('audio', blob, `rec.${audioExt}`);
  form.append('format', audioExt);
  form.append('duration_sec', String(recording.duration_sec || 0));
  form.append('language', /^[a-z]{2,3}$/.test(language) ? language : 'zh');
  if (client_ref) form.append('client_ref', client_ref);
  if (dft) form.append('draft_transcript', dft.slice(0, DRAFT_LENGTH));
  if (metadata) form.append('metadata', metadata);
  const response = await fetch(API.records, { method: 'POST', body: form });
  const reply = await readEnvelope<Recording>(response);
  // A gateway that throttles doesn't speak of the recording.
  if (response.status === 429 && reply.error?.code === 'BAD_REPLY') throw new Error('too many requests');
  return createdRecord(reply);
}

function createdRecord(reply: ApiEnvelope<Recording>): Recording {
  if (!reply.ok || !reply.data?.id) throw new Error(refusalText(reply));
  return reply.data;
}

/** The message, with the figure that says how long to wait. */
function refusalText({ error }: ApiEnvelope): string {
  const message = error?.message || error?.code || 'upload failed';
  return error?.retryAfter ? `${message} (retry-after: ${error.retryAfter})` : message;
}

/** Has the shell send one of its own recordings. */
export async function sendFromShell(recording: NativeUploadPayload): Promise<Recording> {
  const shell = injected();
  if (!shell?.uploadRecording) throw new Error('native bridge missing');
  const { id, format = 'wav', client_ref, dft, capture_recovered = false, segment_count = 0 } = recording;
  const access = await KestroAuth.freshAccess().catch(() => loadTokens().access ?? '');
  const reply = await shell.uploadRecording(
    id,
    absoluteApi(API.records).href,
    { 'X-App-Key': APP_KEY, ...(access && { Authorization: `Bearer ${access}` }) },
    {
      format,
      duration_sec: String(recording.duration_sec || 0),
      language: 'zh',
      ...(client_ref && { client_ref }),
      ...(dft && { draft_transcript: dft.slice(0, DRAFT_LENGTH) }),
      metadata: recording.metadata
        ?? JSON.stringify({ client_session_id: id || '', capture_engine: 'native_android', capture_recovered, segment_count }),
    },
  );
  if (!reply?.ok) throw new Error(`HTTP ${reply?.status} — ${String(reply?.body ?? '').slice(0, 200)}`);
  return createdRecord(JSON.parse(reply.body || '{}') as ApiEnvelope<Recording>);
}
