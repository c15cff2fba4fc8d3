import { App, emit, telemetry, toast } from '../../core';
import { loadTokens, within } from '../../net';
import { isOwnerless, listedRecordings, offlineQueue, pending, readyClaimReject, recoverableRecordings } from '../../pipeline';
import { injected, type RecoverableSession } from '../../shell';
import { showRecovered } from '../recovered-toast';
import type { RecordingSession } from '../session';
import { isCapturing } from '../talks';
import { messageOf } from '../upload';
import { longestMergeMs, shellRecords, unlessRefused } from './shell-recorder';
import { checkLater } from './stale-recording';

// The shell keeps what it has recorded until that is sent: also what was interrupted, or ended without a report.

const WAIT_MS = 15_000;
const MAX_ATTEMPTS = 3;
const LIST_AGAIN_MS = 1500;
/** A phone that has just started is slow. */
const FIRST_LIST_MS = 60_000;
const UNFINISHED = ['recording', 'paused', 'paused_storage', 'interrupted', 'finalizing'];

let nextRun = 0;

export function recoverLater(): void {
  clearTimeout(nextRun);
  nextRun = window.setTimeout(async () => {
    // That one may be for the user before.
    await running;
    await recoverFromShell();
  }, WAIT_MS);
}

let running: Promise<number> | null = null;

/** Finishes the shell's interrupted recordings; the number of those that it could finish. */
export function recoverFromShell(): Promise<number> {
  running ??= recoverSessions().finally(() => (running = null));
  return running;
}

/** The shell wouldn't finish these: it is at it already, for an ended page. They are sent once they are ready. */
const beingMade = new Set<string>();

async function recoverSessions(): Promise<number> {
  // Signed out, a whole recording would be sent only to be refused.
  const mayBegin = () => !isCapturing() && Boolean(loadTokens().access);
  const items = mayBegin() ? await unqueued().catch(() => null) : null;
  // No answer doesn't mean that nothing is there.
  if (!items || !mayBegin()) {
    recoverLater();
    return 0;
  }
  claimReady(items.filter(({ state }) => state === 'ready'));
  // What it still records for an ended page is the user's to decide on; the others wait until then.
  if (await shellRecords()) {
    checkLater();
    recoverLater();
    return 0;
  }
  const unfinished = items.filter(({ state = '', finalizeAttempts = 0 }) => UNFINISHED.includes(state) && finalizeAttempts < MAX_ATTEMPTS);
  let finished = 0;
  for (const item of unfinished) {
    if (!mayBegin()) {
      recoverLater();
      break;
    }
    if (hasRow(item)) continue;
    const isStillMade = item.state === 'finalizing' && beingMade.has(item.id);
    if (!isStillMade && (await withinDeadline(item))) finished++;
    else if (item.state === 'finalizing') {
      beingMade.add(item.id);
      recoverLater();
    }
  }
  showRecovered(finished);
  if (unfinished.length > 0) emit('offline-changed');
  return finished;
}

/** A phone that has just started may be too slow for its own disk. Some never give the page its store: nothing waits there. */
const MOST_SILENCES = 4;
let silences = 0;

/** What waits in the queue is sent from there, or was taken out by its user. What may be somebody else's has a row that asks. */
async function unqueued(): Promise<RecoverableSession[]> {
  const items = await listedRecordings(FIRST_LIST_MS);
  silences++;
  const queued = await offlineQueue.nativeIds().catch((error) => {
    if (silences < MOST_SILENCES) throw error;
    return new Set<string>();
  });
  silences = 0;
  return items.filter(({ id }) => !queued.has(id) && !isOwnerless(id));
}

/** Somebody sends it already, or the shell still makes a file of what was stopped just now. */
const hasRow = ({ id }: RecoverableSession) => id in pending.claimedNativeIds();

/** A long one takes minutes: until then, a row without buttons tells that it is worked on. */
const showWork = ({ id, title }: RecoverableSession) => pending.placeholder({ title, nativeId: id });

const claimed = new Set<string>();

/** Sends what the shell has finished, unless somebody already does. */
function claimReady(items: RecoverableSession[]): void {
  for (const item of items) {
    if (claimed.has(item.id) || hasRow(item)) continue;
    claimed.add(item.id);
    const refusal = readyClaimReject(item);
    if (refusal) {
      const { id, durationSec: durSec, sizeBytes, qualityMetricsAvailable: metrics = false } = item;
      telemetry('ready_claim_rejected', 'warn', refusal, { id, durSec, sizeBytes, metrics });
      reportFailure(item.id, refusal, 'ready-claim-gate');
      continue;
    }
    App._uploadNative(item.id, item.durationSec ?? 0, item).catch((error) => {
      claimed.delete(item.id);
      reportFailure(item.id, messageOf(error), 'ready-claim');
    }).finally(showWork(item));
  }
}

/** Late work isn't cut off: it may still finish and upload while the next one is merged. */
function withinDeadline(item: RecoverableSession): Promise<boolean> {
  const finishing = finishSession(item).finally(showWork(item));
  return within(longestMergeMs(item.durationSec), finishing).catch(() => {
    reportFailure(item.id, 'FINALIZE_TIMEOUT', 'deadline');
    return false;
  });
}

/** False when the shell can't make a file of it in time. What it makes later is sent all the same. */
async function finishSession({ id, durationSec }: RecoverableSession, origin?: RecordingSession): Promise<boolean> {
  const shell = injected();
  if (!shell?.recoverRecording) return false;
  const making = Promise.resolve(shell.recoverRecording(id)).then(unlessRefused);
  const sending = making.then((info) => {
    if (!info) throw new Error('RECOVER_FAILED');
    return App._uploadNative(info.id ?? id, info.durationSec ?? durationSec ?? 0, info, origin);
  });
  sending.catch(() => undefined);
  try {
    await within(longestMergeMs(durationSec), making);
    await sending;
    return true;
  } catch (error) {
    reportFailure(id, messageOf(error) || 'RECOVER_FAILED');
    return false;
  }
}

/**
 * Sends a recording of this page that the shell has ended without a report; false when it couldn't be had. It may be
 * listed a little late. While it may still run, only a finished one is taken.
 */
export async function recoverEnded(session: RecordingSession, hasStopped: boolean): Promise<boolean> {
  const { nativeId } = session.capture;
  for (let looks = 3; ; looks--) {
    const items = await recoverableRecordings();
    // Without its id it is the newest that nobody else cares for.
    const item = nativeId ? items.find(({ id }) => id === nativeId) : items.filter((one) => !hasRow(one)).at(-1);
    if (item?.state === 'ready') {
      await App._uploadNative(item.id, item.durationSec ?? session.seconds(), item, session);
      return true;
    }
    const mayChange = !item || item.state === 'finalizing';
    if (looks === 1 || !mayChange) return item !== undefined && hasStopped && finishSession(item, session);
    await new Promise((resolve) => setTimeout(resolve, LIST_AGAIN_MS));
  }
}

/** For the row of an unfinished recording in the list. */
export async function recoverByHand(item?: RecoverableSession): Promise<boolean> {
  if (!item) return false;
  const finished = await finishSession(item);
  if (!finished) toast('还是没能整理成功，请稍后再试');
  emit('offline-changed');
  return finished;
}

function reportFailure(id: string, message: string, stage?: string): void {
  window.dispatchEvent(new CustomEvent('kx-native-recover-failed', { detail: { id, message, stage } }));
}
