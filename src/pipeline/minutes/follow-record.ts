import { recordings, type Recording } from '../../core';
import { FIRST_API, read, within, type ServiceError } from '../../net';

interface FollowOptions {
  signal: AbortSignal;
  /** The pause before the next question; `misses` counts the questions in a row that got no answer. */
  pauseMs: (misses: number) => number;
  /** When to give up on a service that answers, if only with refusals, in ms since the epoch. Without a network nothing is known to be late. */
  until: number;
}

/** What ends a following that found nothing. */
type Unanswered = 'late' | 'stopped';

const nudges = new EventTarget();

/** Makes everything that is being followed ask now. */
export function askNow(): void {
  nudges.dispatchEvent(new Event('now'));
}

document.addEventListener('visibilitychange', () => !document.hidden && askNow());

/**
 * Asks again and again until the answer is final. `ask` gives the final answer, "wait" when there is none yet, or
 * nothing when the service refused; it rejects when no answer came.
 */
export async function follow<Answer>(ask: () => Promise<Answer | 'wait' | undefined>, { signal, pauseMs, until }: FollowOptions): Promise<Answer | Unanswered> {
  // The phone's clock may be set anew meanwhile.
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

/** One look at a record: the record, "gone" when it was deleted, or nothing when the service refused to answer. */
async function lookAtRecord(id: string): Promise<Recording | 'gone' | undefined> {
  const reading = read<Recording>(FIRST_API.record(id), { anew: true, timeoutMs: READ_MS, retries: 0 });
  // The request's own limit covers neither a new token nor the body.
  return within(READ_WITH_BODY_MS, reading).catch((error: ServiceError) => {
    if (error.code === 'NOT_FOUND') return 'gone';
    if (error.status) return undefined;
    throw error;
  });
}

/**
 * Follows a record until `settled` says that it has arrived, or until it is gone. This is the one way in which the
 * app waits for the service's work on a recording. `asked` is the moment of the question, for whoever keeps the answer.
 */
export function followRecord(
  id: string,
  settled: (record: Recording, asked: number) => boolean | Promise<boolean>,
  options: FollowOptions,
): Promise<Recording | 'gone' | Unanswered> {
  return follow(async () => {
    const asked = recordings.moment();
    const record = await lookAtRecord(id);
    if (!record || record === 'gone' || options.signal.aborted) return record;
    return (await settled(record, asked)) ? record : 'wait';
  }, options);
}
