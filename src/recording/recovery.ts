import { App, emit, publish, telemetry, toast } from '../core';
import { loadTokens, within } from '../net';
import { isOwn, listedRecordings, offlineQueue, pending, readyClaimReject, recoverableRecordings } from '../pipeline';
import { injected, type NativeRecordingInfo, type RecoverableSession } from '../shell';
import { keyOf, takeLeftBehind, type LeftBehind } from './left-behind';
import { tellLost } from './lost-sound';
import { longestMergeMs, shellRecords, unlessRefused } from './native-capture';
import { SMALLEST_BYTES, webPayload } from './page-upload';
import { showRecovered } from './recovered-toast';
import type { RecordingSession } from './session';
import { recorderEnds } from './stopped';
import { isTalking } from './talks';
import { messageOf } from './upload';

// Recordings that a killed page or app has left behind are finished and sent at the next start, without asking; those
// of a tab that was closed, also by another open page.

const FIRST_RUN_MS = 2500;
const WAIT_MS = 15_000;
const MAX_ATTEMPTS = 3;
const LIST_AGAIN_MS = 1500;
/** A phone that has just started is slow. */
const FIRST_LIST_MS = 60_000;
const UNFINISHED = ['recording', 'paused', 'paused_storage', 'interrupted', 'finalizing'];

declare global {
  interface Window {
    __kxShowNativeRecovery: typeof recoverByHand;
    __kxAutoFinalizeRecoverable: typeof recoverNative;
    __kxNativeRecoveryCheck: typeof recoverNative;
  }
}

/** Merging is heavy for a phone; nothing that is being captured, or just saved, may suffer from it. */
const isCapturing = () => App.recording || recorderEnds() !== null || isTalking();

/** Told once: some browsers never give the page its store. */
let hasFailed = false;

/** What ended pages had recorded goes to the offline queue like any upload that failed. */
async function recoverFromPages(): Promise<void> {
  const take = async ({ notes, sound, seconds, lostSeconds }: LeftBehind, done: () => void) => {
    // Its page was ended between storing it there and deleting it here.
    if (await offlineQueue.holds(notes.clientRef)) {
      done();
      return false;
    }
    void offlineQueue.enqueue('web', webPayload(sound, seconds, { ...notes, clientRef: keyOf(notes) }), { isUntried: true, owner: notes.owner, whenSafe: done });
    if (isOwn(notes.owner)) tellLost(lostSeconds);
    return true;
  };
  try {
    if (!isCapturing()) showRecovered(await takeLeftBehind(SMALLEST_BYTES, take));
  } catch (error) {
    // A phone that has just started may be too slow for its own disk: it is asked again.
    if (!hasFailed) telemetry('page_recovery_fail', 'warn', messageOf(error));
    hasFailed = true;
  }
  setTimeout(recoverFromPages, WAIT_MS);
}

/** One that the shell still records for an ended page is the user's to decide on; the others wait until then. */
async function whenQuiet(): Promise<void> {
  const finished = await recoverOnce();
  showRecovered(finished ?? 0);
  // No answer doesn't mean that nothing is there.
  if (finished === null || isCapturing() || (await shellRecords())) recoverLater();
}

let nextRun = 0;

export function recoverLater(): void {
  clearTimeout(nextRun);
  nextRun = window.setTimeout(whenQuiet, WAIT_MS);
}

let running: Promise<number | null> | null = null;

/** Finishes the shell's interrupted recordings; the number of those that it could finish. */
const recoverNative = async (): Promise<number> => (await recoverOnce()) ?? 0;

function recoverOnce(): Promise<number | null> {
  running ??= recoverSessions().finally(() => (running = null));
  return running;
}

/** The shell wouldn't finish these: it is at it already, for an ended page. They are sent once they are ready. */
const beingMade = new Set<string>();

/** Null when the shell didn't tell what it has. */
async function recoverSessions(): Promise<number | null> {
  // Signed out, a whole recording would be sent only to be refused.
  if (isCapturing() || !loadTokens().access) return 0;
  const items = await listedRecordings(FIRST_LIST_MS).catch(() => null);
  if (!items || isCapturing()) return null;
  await claimReady(items.filter(({ state }) => state === 'ready'));
  const isStillMade = ({ id, state }: RecoverableSession) => state === 'finalizing' && beingMade.has(id);
  if (items.some(isStillMade)) recoverLater();
  const unfinished = items.filter((item) => UNFINISHED.includes(item.state ?? '') && (item.finalizeAttempts ?? 0) < MAX_ATTEMPTS && !isStillMade(item));
  if (unfinished.length === 0 || (await shellRecords())) return 0;
  let finished = 0;
  for (const item of unfinished) {
    if (hasRow(item)) continue;
    if (await withinDeadline(item)) finished++;
    else if (item.state === 'finalizing') {
      beingMade.add(item.id);
      recoverLater();
    }
  }
  emit('offline-changed');
  return finished;
}

/** Somebody sends it already, or the shell still makes a file of what was stopped just now. */
const hasRow = ({ id }: RecoverableSession) => id in pending.claimedNativeIds();

/** A long one takes minutes: until then, a row without buttons tells that it is worked on. */
const showWork = ({ id, title }: RecoverableSession) => pending.placeholder({ title, nativeId: id });

const claimed = new Set<string>();

/** Sends what the shell has finished, unless somebody already does. */
async function claimReady(items: RecoverableSession[]): Promise<void> {
  if (items.length === 0) return;
  const queued = await offlineQueue.nativeIds();
  for (const item of items) {
    if (claimed.has(item.id) || queued.has(item.id) || hasRow(item)) continue;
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

async function finishSession({ id, durationSec }: RecoverableSession, origin?: RecordingSession): Promise<boolean> {
  const shell = injected();
  if (!shell?.recoverRecording) return false;
  const send = (info?: NativeRecordingInfo) => {
    if (!info) throw new Error('RECOVER_FAILED');
    return App._uploadNative(info.id ?? id, info.durationSec ?? durationSec ?? 0, info, origin);
  };
  const making = Promise.resolve(shell.recoverRecording(id)).then(unlessRefused);
  try {
    const info = await within(longestMergeMs(durationSec), making).catch((error) => {
      // Late work isn't lost.
      void making.then(send).catch(() => undefined);
      throw error;
    });
    await send(info);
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
async function recoverByHand(item?: RecoverableSession): Promise<boolean> {
  if (!item) return false;
  const finished = await finishSession(item);
  if (!finished) toast('还是没能整理成功，请稍后再试');
  emit('offline-changed');
  return finished;
}

function reportFailure(id: string, message: string, stage?: string): void {
  window.dispatchEvent(new CustomEvent('kx-native-recover-failed', { detail: { id, message, stage } }));
}

export function installRecovery(): void {
  publish({ __kxShowNativeRecovery: recoverByHand, __kxAutoFinalizeRecoverable: recoverNative, __kxNativeRecoveryCheck: recoverNative });
  setTimeout(() => {
    void whenQuiet();
    void recoverFromPages();
  }, FIRST_RUN_MS);
}
