import { absoluteApi, API, APP_KEY, KestroAuth, readEnvelope, type ApiEnvelope } from '../net';
import { injected } from '../shell';
import type { OfflineUpload } from './offline-store';
import type { NativeUploadPayload, WebUploadPayload } from './types';

const DRAFT_LENGTH = 20_000;

/** Sends a stored recording once more; rejects with the service's own message when it was not accepted. */
export function resend(item: OfflineUpload): Promise<void> {
  return item.type === 'web' ? resendFromPage(item.payload) : resendFromShell(item.payload);
}

async function resendFromPage(recording: WebUploadPayload): Promise<void> {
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
  const reply = await readEnvelope(await fetch(API.records, { method: 'POST', body: form }));
  if (!reply.ok) throw new Error(refusalText(reply));
}

/** The message, with the figure that says how long to wait. */
function refusalText({ error }: ApiEnvelope): string {
  const message = error?.message || error?.code || 'upload failed';
  return error?.retryAfter ? `${message} (retry-after: ${error.retryAfter})` : message;
}

async function resendFromShell(recording: NativeUploadPayload): Promise<void> {
  const shell = injected();
  if (!shell?.uploadRecording) throw new Error('native bridge missing');
  const { id, format = 'wav', client_ref, dft, capture_recovered = false, segment_count = 0 } = recording;
  const access = await KestroAuth.freshAccess();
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
  const body = JSON.parse(reply.body) as ApiEnvelope;
  if (body.ok !== true) throw new Error(body.error?.message ?? 'upload failed');
}
