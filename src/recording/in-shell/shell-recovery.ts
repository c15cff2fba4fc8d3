import { App, emit, telemetry, toast } from '../../core';
import { asText, loadTokens, userSignal, within } from '../../net';
import { claimNative, isOwnerless, listedRecordings, messageOf, nativeNote, openNotes, pending } from '../../pipeline';
import { reasonAgainstUpload, recoverableRecordings, rereadList, uploadQueue } from '../../pipeline';
import { injected, type RecoverableSession } from '../../shell';
import { showRecovered } from '../recovered-toast';
import type { RecordingSession } from '../session';
import { isCapturing } from '../talks';
import { nativePayload } from './native-upload';
import { recordedSeconds } from './recorded-seconds';
import { longestMergeMs, reportOf } from './shell-recorder';
import { checkLater, keepUnsent } from './stray-check';

// Uploads the recordings that the shell has kept: interrupted ones, and those that ended without a report to the page.

const WAIT_MS = 15_000;
const MAX_FINALIZE_ATTEMPTS = 3;
const LIST_AGAIN_MS = 1500;
/** Right after the start of the phone, the shell's list takes long. */
const FIRST_LIST_MS = 60_000;
const UNFINISHED = ['recording', 'paused', 'paused_storage', 'interrupted', 'finalizing'];

let nextRun = 0;

export function recoverLater(): void {
  clearTimeout(nextRun);
  nextRun = window.setTimeout(async () => {
    // The present run may have begun for the last user.
    await running;
    await recoverFromShell();
  }, WAIT_MS);
}

let running: Promise<number> | null = null;

/** Finishes and uploads the shell's interrupted recordings. Resolves to the number of finished ones. */
export function recoverFromShell(): Promise<number> {
  running ??= recoverSessions().finally(() => (running = null));
  return running;
}

/** Recordings that the shell is still merging for an ended page, and so refuses to finish. They are uploaded once ready. */
const merging = new Set<string>();

async function recoverSessions(): Promise<number> {
  // Without a sign-in, the service would refuse each recording after a complete upload.
  const mayBegin = () => !isCapturing() && Boolean(loadTokens().access);
  const items = mayBegin() ? await unqueued().catch(() => null) : null;
  // A missing answer doesn't mean an empty list: try again.
  if (!items || !mayBegin()) {
    recoverLater();
    return 0;
  }
  const isLeft = ({ id }: RecoverableSession) => nativeNote(id)?.isLeft === true;
  const wanted = items.filter((item) => !isLeft(item));
  claimReady(wanted.filter(({ state }) => state === 'ready'));
  const stay = userSignal();
  // A recording that still runs for an ended page is the user's to decide on. The others wait. So do those of a user who has left.
  if (typeof (await recordedSeconds()) === 'number' || stay.aborted) {
    checkLater();
    recoverLater();
    return 0;
  }
  // Those of an earlier version have no note. At the end of a merge, which takes minutes, another user may be signed in.
  for (const { id } of items) claimNative(id);
  // The shell may have sent an ended page's recording since the service's list was read.
  if (openNotes().some(({ payload }) => !items.some(({ id }) => id === payload.id))) rereadList();
  for (const item of items.filter((one) => isLeft(one) && !hasRow(one))) {
    await keepUnsent(nativePayload(item.id, item.durationSec ?? 0, item), item.state !== 'ready');
  }
  const mayFinish = ({ state, finalizeAttempts = 0 }: RecoverableSession) =>
    UNFINISHED.includes(state ?? '') && finalizeAttempts < MAX_FINALIZE_ATTEMPTS;
  const unfinished = wanted.filter(mayFinish);
  let finished = 0;
  for (const item of unfinished) {
    if (!mayBegin()) {
      recoverLater();
      break;
    }
    if (hasRow(item)) continue;
    const isMerging = item.state === 'finalizing' && merging.has(item.id);
    if (!isMerging && (await withinDeadline(item))) finished++;
    else if (item.state === 'finalizing') {
      merging.add(item.id);
      recoverLater();
    }
  }
  showRecovered(finished);
  if (unfinished.length > 0) emit('unsent-changed');
  return finished;
}

/** A slow phone may need several tries to open the page's database. Where that never succeeds, the queue counts as empty. */
const MAX_QUEUE_FAILURES = 4;
let queueFailures = 0;

/** The shell's recordings that aren't in the queue, which uploads its own. Those without a known owner have a row that asks. */
async function unqueued(): Promise<RecoverableSession[]> {
  const items = await listedRecordings(FIRST_LIST_MS);
  queueFailures++;
  const queued = await uploadQueue.nativeIds().catch((error) => {
    if (queueFailures < MAX_QUEUE_FAILURES) throw error;
    return new Set<string>();
  });
  queueFailures = 0;
  return items.filter(({ id }) => !queued.has(id) && !isOwnerless(id));
}

/** The recording is being uploaded, or was stopped just now and is being merged. */
const hasRow = ({ id }: RecoverableSession) => id in pending.claimedNativeIds();

/** A long merge takes minutes: a row without buttons shows the recording until then. */
const showPlaceholder = ({ id, title }: RecoverableSession) => pending.placeholder({ title, nativeId: id });

const claimed = new Set<string>();

/** Uploads the finished recordings that aren't being uploaded yet. */
function claimReady(items: RecoverableSession[]): void {
  for (const item of items) {
    if (claimed.has(item.id) || hasRow(item)) continue;
    claimed.add(item.id);
    const refusal = reasonAgainstUpload(item);
    if (refusal) {
      const { id, durationSec: durSec, sizeBytes, qualityMetricsAvailable: metrics = false } = item;
      telemetry('ready_claim_rejected', 'warn', refusal, { id, durSec, sizeBytes, metrics });
      reportFailure(item.id, refusal, 'ready-claim-gate');
      continue;
    }
    App._uploadNative(item.id, item.durationSec ?? 0, item).catch((error) => {
      claimed.delete(item.id);
      reportFailure(item.id, messageOf(error), 'ready-claim');
    }).finally(showPlaceholder(item));
  }
}

const LATE = 'FINALIZE_TIMEOUT';

/** Finishes a recording. After the limit the next one begins, but the late merge is still uploaded. */
function withinDeadline(item: RecoverableSession): Promise<boolean> {
  const finishing = finishSession(item).finally(showPlaceholder(item));
  return within(longestMergeMs(item.durationSec), finishing).catch(() => {
    reportFailure(item.id, LATE);
    return false;
  });
}

/** Merges and uploads a recording. False when that fails or takes too long; a late file is still uploaded. */
async function finishSession({ id, durationSec, startedAt }: RecoverableSession, origin?: RecordingSession): Promise<boolean> {
  if (!injected.has('recoverRecording')) return false;
  const merged = injected.ask('recoverRecording', id).then((info) => info && reportOf(info));
  const uploaded = merged.then((info) => {
    if (!info) throw new Error('RECOVER_FAILED');
    return App._uploadNative(asText(info.id) || id, info.durationSec ?? durationSec ?? 0, { ...info, startedAt }, origin);
  });
  uploaded.catch(() => undefined);
  try {
    await within(longestMergeMs(durationSec), merged, LATE);
    await uploaded;
    return true;
  } catch (error) {
    reportFailure(id, messageOf(error) || 'RECOVER_FAILED');
    return false;
  }
}

/**
 * Uploads a recording of this page that the shell has ended without a report; false when the shell doesn't have it. The
 * list may name it a little late. Unless `hasStopped`, it may still run: only a finished one is taken then.
 */
export async function recoverEnded(session: RecordingSession, hasStopped: boolean): Promise<boolean> {
  const { nativeId } = session.capture;
  for (let triesLeft = 3; ; triesLeft--) {
    const items = await recoverableRecordings();
    // Without an id, the recording is the newest one that has no row yet.
    const item = nativeId ? items.find(({ id }) => id === nativeId) : items.filter((one) => !hasRow(one)).at(-1);
    if (item?.state === 'ready') {
      await App._uploadNative(item.id, item.durationSec ?? session.seconds(), item, session);
      return true;
    }
    const mayChange = !item || item.state === 'finalizing';
    if (triesLeft === 1 || !mayChange) return item !== undefined && hasStopped && finishSession(item, session);
    await new Promise((resolve) => setTimeout(resolve, LIST_AGAIN_MS));
  }
}

/** The button of an unfinished recording's row in the list. */
export async function recoverByHand(item?: RecoverableSession): Promise<boolean> {
  if (!item) return false;
  const finished = await finishSession(item);
  if (!finished) {
    toast('还是没能整理成功，请稍后再试');
    recoverLater();
  }
  emit('unsent-changed');
  return finished;
}

function reportFailure(id: string, message: string, stage = message === LATE ? 'deadline' : undefined): void {
  window.dispatchEvent(new CustomEvent('kx-native-recover-failed', { detail: { id, message, stage } }));
}
