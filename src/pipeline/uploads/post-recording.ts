import { FIRST_API, KestroAuth, loadTokens, refreshAccess } from '../../net';
import { isOwn } from '../owner';

// The one way in which the page uploads sound. A slow line may take hours over a long meeting: only an upload that
// stands still is given up.

/** The slowest line that an upload is waited for, in bytes a second: half of 64 kbit/s. */
const SLOWEST = 4000;

/** How long so many bytes may take until the answer is there. */
export const longestMs = (bytes: number) => 180_000 + (bytes / SLOWEST) * 1000;

/** The system takes in some megabytes before they are on the line: of these, nothing more is heard until the answer. */
const TAKEN_IN_BYTES = 4_194_304;
const TICK_MS = 5000;

export interface PostOptions {
  /** Whose sound it is: nobody else's account gets it. */
  owner?: string;
  signal?: AbortSignal;
  onProgress?: (sent: number) => void;
  headers?: { [name: string]: string };
}

/** Rejects with a text for the user, or with the signal's reason. */
export async function postRecording(form: FormData, options: PostOptions = {}): Promise<Response> {
  await KestroAuth.freshAccess();
  return withRenewal(() => post(form, options));
}

/** Uploads once more with a new token: the phone's clock may be wrong about how long the sign-in lasts. */
export async function withRenewal<Reply extends { status: number }>(upload: () => Promise<Reply>): Promise<Reply> {
  const { access } = loadTokens();
  const reply = await upload();
  if (reply.status !== 401) return reply;
  if (loadTokens().access === access) await refreshAccess().catch(() => undefined);
  return loadTokens().access ? upload() : reply;
}

/** Only the platform's older request object tells how far an upload has come. */
function post(form: FormData, { owner, signal, onProgress, headers = {} }: PostOptions): Promise<Response> {
  if (!isOwn(owner)) throw new Error('aborted: another account is signed in');
  signal?.throwIfAborted();
  const request = new XMLHttpRequest();
  const abort = () => request.abort();
  // Counted in ticks: the sleep of a phone is no standstill.
  let silentMs = 0;
  let standstillMs = longestMs(0);
  const watch = setInterval(() => (silentMs += TICK_MS) >= standstillMs && abort(), TICK_MS);
  return new Promise<Response>((resolve, reject) => {
    request.open('POST', FIRST_API.records);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = ({ loaded, total }) => {
      silentMs = 0;
      standstillMs = longestMs(Math.min(loaded, TAKEN_IN_BYTES));
      if (total > 0) onProgress?.(loaded / total);
    };
    request.onload = () => resolve(new Response(request.responseText || null, { status: request.status }));
    request.onerror = () => reject(new Error('网络错误'));
    request.onabort = () => reject(signal?.aborted ? signal.reason : new Error('上传超时'));
    signal?.addEventListener('abort', abort, { once: true });
    request.send(form);
  }).finally(() => {
    clearInterval(watch);
    signal?.removeEventListener('abort', abort);
  });
}
