import { recordings, type Recording } from '../../core';
import { FIRST_API, read, within, type ServiceError } from '../../net';

interface FollowOptions {
  signal: AbortSignal;
  /** The pause before the next request; `misses` counts the last requests in a row without an answer. */
  pauseMs: (misses: number) => number;
  /** The deadline, in ms since the epoch. It applies only while the service answers: offline time is no fault of the service. */
  until: number;
}

/** The result of a follow that ended without a final answer. */
type NoResult = 'late' | 'stopped';

const nudges = new EventTarget();

/** Ends all pauses: each follow sends its next request now. */
export function askNow(): void {
  nudges.dispatchEvent(new Event('now'));
}

document.addEventListener('visibilitychange', () => !document.hidden && askNow());

/**
 * Repeats `ask` until it resolves with a final answer. "wait" means that there is none yet, undefined that the service has
 * refused; a rejection means that no answer came.
 */
export async function follow<Answer>(
  ask: () => Promise<Answer | 'wait' | undefined>,
  { signal, pauseMs, until }: FollowOptions,
): Promise<Answer | NoResult> {
  // Monotonic, for the phone's clock may change.
  const deadline = performance.now() + until - Date.now();
  for (let misses = 0; ; ) {
    if (signal.aborted) return 'stopped';
    const answer = await ask().catch(() => 'unreachable' as const);
    if (signal.aborted) return 'stopped';
    if (answer !== undefined && answer !== 'wait' && answer !== 'unreachable') return answer;
    if (answer !== 'unreachable' && performance.now() >= deadline) return 'late';
    misses = answer === 'wait' ? 0 : misses + 1;
    await pause(pauseMs(misses), signal);
  }
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      nudges.removeEventListener('now', end);
      signal.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    nudges.addEventListener('now', end);
    signal.addEventListener('abort', end);
  });
}

const READ_MS = 20_000;
const READ_WITH_BODY_MS = 25_000;

/** The record, "gone" when it was deleted, or undefined when the service has refused. Rejects without an answer. */
async function readRecord(id: string): Promise<Recording | 'gone' | undefined> {
  const reading = read<Recording>(FIRST_API.record(id), { anew: true, timeoutMs: READ_MS, retries: 0 });
  // The request's own timeout covers neither the renewal of the token nor the body.
  return within(READ_WITH_BODY_MS, reading).catch((error: ServiceError) => {
    if (error.code === 'NOT_FOUND') return 'gone';
    if (error.status) return undefined;
    throw error;
  });
}

/**
 * Follows a record until `settled` returns true or the record is deleted. All waiting for the service's work on a recording
 * goes through here. `asked` is the moment of the request, which `recordings.put` needs.
 */
export function followRecord(
  id: string,
  settled: (record: Recording, asked: number) => boolean | Promise<boolean>,
  options: FollowOptions,
): Promise<Recording | 'gone' | NoResult> {
  return follow(async () => {
    const asked = recordings.moment();
    const record = await readRecord(id);
    if (!record || record === 'gone' || options.signal.aborted) return record;
    return (await settled(record, asked)) ? record : 'wait';
  }, options);
}
