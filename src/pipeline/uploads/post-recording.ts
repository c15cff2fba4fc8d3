import { FIRST_API, KestroAuth, loadTokens, refreshAccess } from '../../net';
import { isOwn } from '../owner';
import type { UploadReply } from './created-record';

// All uploads of sound by the page. A long meeting may take hours on a slow connection: only a stalled upload is aborted.

/** Half of 64 kbit/s. A slower upload counts as stalled. */
const MIN_BYTES_PER_SEC = 4000;

/** The time limit for an upload of this size, including the answer. */
export const longestMs = (bytes: number) => 180_000 + (bytes / MIN_BYTES_PER_SEC) * 1000;

/** The system buffers some megabytes, and reports them as sent: their real upload shows no progress. */
const BUFFERED_BYTES = 4_194_304;
const TICK_MS = 5000;

interface PostOptions {
  /** The owner of the sound: it is never uploaded to another account. */
  owner?: string;
  signal?: AbortSignal;
  onProgress?: (sent: number) => void;
  headers?: { [name: string]: string };
}

/** Rejects with a message for the user, or with the signal's reason. */
export async function postRecording(form: FormData, options: PostOptions = {}): Promise<UploadReply> {
  await KestroAuth.freshAccess();
  return withRenewal(() => post(form, options));
}

/** Repeats an upload that was refused with 401, with a new token: a wrong clock may hide that the last one has expired. */
export async function withRenewal<Reply extends { status: number }>(upload: () => Promise<Reply>): Promise<Reply> {
  const { access } = loadTokens();
  const reply = await upload();
  if (reply.status !== 401) return reply;
  if (loadTokens().access === access) await refreshAccess().catch(() => undefined);
  return loadTokens().access ? upload() : reply;
}

/** Uses XMLHttpRequest, for fetch doesn't report the progress of uploads. */
function post(form: FormData, { owner, signal, onProgress, headers = {} }: PostOptions): Promise<UploadReply> {
  if (!isOwn(owner)) throw new Error('aborted: another account is signed in');
  signal?.throwIfAborted();
  const request = new XMLHttpRequest();
  const abort = () => request.abort();
  // Counted in ticks, which stop while the phone sleeps.
  let stalledMs = 0;
  let maxStalledMs = longestMs(0);
  const watch = setInterval(() => (stalledMs += TICK_MS) >= maxStalledMs && abort(), TICK_MS);
  return new Promise<UploadReply>((resolve, reject) => {
    request.open('POST', FIRST_API.records);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = ({ loaded, total }) => {
      stalledMs = 0;
      maxStalledMs = longestMs(Math.min(loaded, BUFFERED_BYTES));
      if (total > 0) onProgress?.(loaded / total);
    };
    request.onload = () => resolve({ status: request.status, body: request.responseText });
    request.onerror = () => reject(new Error('网络错误'));
    request.onabort = () => reject(signal?.aborted ? signal.reason : new Error('上传超时'));
    signal?.addEventListener('abort', abort, { once: true });
    request.send(form);
  }).finally(() => {
    clearInterval(watch);
    signal?.removeEventListener('abort', abort);
  });
}
