import type { Recording } from '../../core';
import { readPage } from '../../core/records/read-page';
import { API, fetchFile, userSignal } from '../../net';
import { unlessRefused } from '../../net/unless-refused';
import { whileUserStays } from '../../net/user-change';

// Reads all data for an export, however long that takes: a backup must not lack recordings silently.

const PAGE = 1000;
/** Parallel requests. More would only reach the service's rate limit sooner. */
const AT_ONCE = 4;
const PATIENCE_MS = 300_000;
const SHORT_PAUSE_S = 2;
const ANSWER_MS = 180_000;

/** A listed recording. Older ones have other fields for name and time. */
export interface ListedRecording extends Recording {
  name?: string;
  filename?: string;
  recorded_at?: string;
}

export async function allRecordings(): Promise<ListedRecording[]> {
  const all = new Map<string, ListedRecording>();
  for (;;) {
    const { records, total } = await readPage(API.recordsPage(all.size, PAGE), { retries: 2 });
    const before = all.size;
    for (const record of records) all.set(record.id, record);
    // A service without paging returns the same recordings again.
    if (all.size === before || all.size >= (total ?? Infinity)) return [...all.values()];
  }
}

/** The end of the service's rate limit, shared by all reads of an export. */
let resumeAt = 0;

const until = (time: number) => new Promise((resolve) => setTimeout(resolve, time - Date.now()));

/** The service allows each user about 200 requests a minute. At this pace, a long export leaves half of them to the screens. */
const PACE_MS = 600;
/** The first reads needn't keep the pace: most exports have no more. */
const READS_AHEAD = 50;

/** When the last read is due at this pace, by `performance.now()`. */
let due = -Infinity;

async function keepPace(): Promise<void> {
  const now = performance.now();
  due = Math.max(due, now - READS_AHEAD * PACE_MS) + PACE_MS;
  if (due > now) await new Promise((resolve) => setTimeout(resolve, due - now));
}

const FAULT_PAUSE_MS = 400;

/** Reads a file. Repeats the request once after a server error, and waits out the rate limit. */
export async function readPatiently(address: string, signal = userSignal()): Promise<Blob> {
  const deadline = Date.now() + PATIENCE_MS;
  for (let hasFailed = false; ; ) {
    await keepPace();
    if (Date.now() < resumeAt) await until(resumeAt);
    signal.throwIfAborted();
    const response = await fetchFile(address, { signal, __kestroTimeoutMs: ANSWER_MS });
    // An HTML page comes from a gateway or a public network, not from the service.
    if (response.ok && response.headers.get('Content-Type')?.includes('text/html')) throw new Error('服务暂时不可用，请稍后重试');
    if (response.status >= 500 && !hasFailed) {
      hasFailed = true;
      await until(Date.now() + FAULT_PAUSE_MS);
      signal.throwIfAborted();
      continue;
    }
    if (response.ok) return unlessRefused(await response.blob());
    if (response.status !== 429 || Date.now() > deadline) throw new Error(`HTTP ${response.status}`);
    const seconds = Number(response.headers.get('Retry-After')) || SHORT_PAUSE_S;
    resumeAt = Math.max(resumeAt, Date.now() + seconds * 1000);
  }
}

/** The texts at the addresses, in their order. Undefined if one can't be read. Waits for a lost network. */
export async function readEach(addresses: string[], progress: (done: number) => void): Promise<(string | undefined)[]> {
  const texts: (string | undefined)[] = [];
  let next = 0;
  let done = 0;
  const work = async () => {
    while (next < addresses.length) {
      const index = next++;
      texts[index] = await textAt(addresses[index]!);
      progress(++done);
    }
  };
  const signal = userSignal();
  const textAt = async (address: string): Promise<string | undefined> => {
    try {
      return await (await readPatiently(address, signal)).text();
    } catch {
      // After a sign-out, the remaining requests would be sent as the next user.
      signal.throwIfAborted();
      if (navigator.onLine) return undefined;
      progress(done);
      await whileUserStays(new Promise((resolve) => addEventListener('online', resolve, { once: true })));
      return textAt(address);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, work));
  return texts;
}
