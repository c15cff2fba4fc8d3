import { App, type Recording } from '../../core';
import { absoluteApi, APP_KEY, FIRST_API, inForm, KestroAuth, loadTokens } from '../../net';
import { injected } from '../../shell';
import type { ToSend } from './upload-store';
import { isOwn } from '../owner';
import { createdRecord } from './created-record';
import { longestMs, postRecording, withRenewal } from './post-recording';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

// Uploads a recording, from the page or by the shell. Resolves with the created record.

/** The longest draft transcript that the service takes. */
export const DRAFT_LENGTH = 20_000;

declare module '../../core/app' {
  interface AppOperations {
    /** Makes the shell finish a recording. Rejects when that fails, with `RecorderBusy` while the recorder is in use. */
    _finishNative(id: string): Promise<void>;
  }
}

/** The shell is recording or saving another recording. */
export class RecorderBusy extends Error {}

/** The signal aborts an upload by the page; one by the shell can't be aborted. */
export function sendUpload(item: ToSend, signal: AbortSignal): Promise<Recording> {
  return item.type === 'web' ? sendFromPage(item.payload, item.userId, signal) : sendFromShell(item.payload, item.userId);
}

/** Uploads a recording of the page, to its owner's account only. */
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

/** Makes the shell upload one of its recordings. The shell may never answer: see `longestUploadMs`. */
async function sendFromShell(recording: NativeUploadPayload, owner?: string): Promise<Recording> {
  if (!injected.has('uploadRecording')) throw new Error('native bridge missing');
  if (recording.unfinished) await App._finishNative(recording.id);
  const { id, format = 'wav', client_ref, dft, metadata } = recording;
  await KestroAuth.freshAccess().catch(() => undefined);
  const fields = {
    format,
    duration_sec: String(recording.duration_sec || 0),
    language: 'zh',
    ...(client_ref && { client_ref }),
    ...(metadata && { metadata }),
    ...(dft && { draft_transcript: dft.slice(0, DRAFT_LENGTH) }),
  };
  const reply = await withRenewal(async () => {
    if (!isOwn(owner)) throw new Error('aborted: another account is signed in');
    const { access } = loadTokens();
    const headers = { 'X-App-Key': APP_KEY, ...(access && { Authorization: `Bearer ${access}` }) };
    const answer = await injected.ask('uploadRecording', id, absoluteApi(FIRST_API.records).href, headers, fields);
    return answer ? inForm(answer, { numbers: ['status'] }) : { status: 0 };
  });
  return createdRecord(reply);
}

/** For recordings whose size the shell doesn't report. */
const BYTES_PER_SECOND = 8000;

/** The time limit for an upload by the shell, by its size: the shell reports no progress. */
export function longestUploadMs({ size_bytes, duration_sec }: Pick<NativeUploadPayload, 'size_bytes' | 'duration_sec'>): number {
  return longestMs(size_bytes || duration_sec * BYTES_PER_SECOND || 0);
}
