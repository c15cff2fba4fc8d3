import { telemetry, toast } from '../../core';
import { lookForArrived } from '../../core/records/listed-under';
import { loadTokens, whenUserLeaves, within } from '../../net';
import { withLock } from '../../net/lock';
import { countsAsTry, networkAvailable } from './network';
import { findUpload, heldIds, listAnew, storeHeld, type QueuedUpload } from './upload-store';
import { isOwn } from '../owner';
import { pending } from '../minutes/pending-queue';
import { rereadList } from '../reread-list';
import { deliver } from './deliver';
import { changeQueued, ownQueued } from './queued-uploads';
import { removeListed } from './remove-listed';
import { afterFailure, isDue, refuseRetry, revived, type RetryRefusal } from './retry-policy';
import { RecorderBusy } from './send';
import { withDate } from './with-date';
import { concernsAll, cutMessage, messageOf, verdictOf } from './verdict';
import { endSending, isLate, lockOf, runningUpload, stopSending, UploadCancelled } from './running-uploads';

interface ScanStats {
  trigger: string;
  candidates: number;
  claimed: number;
  succeeded: number;
  failed: number;
  skipped: number;
  startedAt: number;
  finishedAt: number;
  elapsedMs: number;
  skippedReason?: 'network_unavailable';
}

/** The longest that one upload by the shell holds up the others. */
const SHELL_MS = 120_000;

let scanning = false;
/** A manual retry was requested during a scan, which may have passed its item already. */
let needsRescan = false;
let lastScan: ScanStats | null = null;

export const lastScanStats = () => lastScan;

/** Uploads the due items, one after another. During a scan, further calls only return the last result. */
export async function scan(trigger: string): Promise<ScanStats | null> {
  // Without a sign-in, every upload would be refused, and count as a try.
  if (scanning || !loadTokens().access) return lastScan;
  scanning = true;
  const startedAt = Date.now();
  const counts = { candidates: 0, claimed: 0, succeeded: 0, failed: 0, skipped: 0 };
  const stats: ScanStats = { trigger, ...counts, startedAt, finishedAt: 0, elapsedMs: 0 };
  try {
    if (await networkAvailable()) await sendDue(stats);
    else stats.skippedReason = 'network_unavailable';
  } finally {
    stats.finishedAt = Date.now();
    stats.elapsedMs = stats.finishedAt - startedAt;
    lastScan = stats;
    scanning = false;
    // The scans of an empty queue, once a minute, aren't reported.
    if (stats.candidates > 0) telemetry('offline_scan', stats.failed ? 'warn' : 'info', '', stats);
  }
  if (needsRescan) {
    needsRescan = false;
    void scan('manual_retry');
  }
  return stats;
}

export async function retryUpload(id: number): Promise<RetryRefusal | ScanStats | null> {
  const item = (await ownQueued()).find((one) => one.id === id);
  if (!item) return null;
  const isHeld = heldIds().includes(id);
  storeHeld();
  const refusal = refuseRetry(item, Date.now());
  // An item that exists only in this page's memory is sent without the pause between retries.
  if (refusal && (!isHeld || refusal.reason === 'terminal')) return refusal;
  if (isLate(id)) await stopSending(id);
  await changeQueued(id, revived);
  needsRescan = scanning;
  refusedAt = -Infinity;
  return scan('manual_retry');
}

/** The retry of a button: tells the user why a recording can't be uploaded now. `key` is its id or upload key. */
export async function sendNow(key: number | string): Promise<void> {
  const item = (await ownQueued()).find(({ id, payload }) => id === key || payload.client_ref === key);
  const answer = item && (await retryUpload(item.id));
  if (!answer || !('reason' in answer)) return;
  if (answer.reason === 'terminal') toast('这段录音超出处理上限，重试也不会成功；原音仍在本机', 4000);
  else toast(`刚试过了，${Math.ceil(answer.waitSec / 60)} 分钟后可以再试`);
}

const REFUSED_PAUSE_MS = 6 * 3_600_000;
/** The last refusal of the account. For six hours after it, automatic scans pause: they would upload recordings in vain. */
let refusedAt = -Infinity;

whenUserLeaves(() => (refusedAt = -Infinity));

/** Scans, unless the account was refused lately. */
export async function scanAutomatically(trigger: string): Promise<void> {
  // The difference may be negative, when the phone's clock was set back.
  if (Math.abs(Date.now() - refusedAt) >= REFUSED_PAUSE_MS) await scan(trigger);
}

async function sendDue(stats: ScanStats): Promise<void> {
  listAnew();
  const items = await ownQueued();
  stats.candidates = items.length;
  if (items.some((item) => isDue(item, Date.now()) && !runningUpload(item))) {
    await lookForArrived();
    await removeListed();
  }
  for (const item of items) {
    const sending = attemptAlone(item);
    const outcome = await (item.type === 'native' ? within(SHELL_MS, sending).catch(() => 'failed' as const) : sending);
    if (outcome === 'skipped') {
      stats.skipped++;
      continue;
    }
    stats.claimed++;
    if (outcome === 'delivered') stats.succeeded++;
    else stats.failed++;
    if (outcome === 'all-failed') break;
  }
}

/** "all-failed": the other items would fail too. */
type Outcome = 'skipped' | 'delivered' | 'failed' | 'all-failed';

/** Uploads a due item, unless another open page is uploading it. The lock ends with its page. */
function attemptAlone(listed: QueuedUpload): Promise<Outcome> {
  const { id } = listed;
  return withLock(lockOf(id), async (isFree) => {
    if (!isFree || runningUpload(listed)) return 'skipped';
    // Since the start of the scan, the item may have been removed or uploaded by another page, or another user signed in.
    const item = await findUpload(id);
    if (!item || !isOwn(item.userId) || !isDue(item, Date.now())) return 'skipped';
    // The recording is just being ended: the recorder uploads it.
    if (item.type === 'native' && item.payload.id in pending.claimedNativeIds()) return 'skipped';
    return attempt(item);
  }, { ifAvailable: true }).catch(() => {
    // The upload was cancelled, perhaps in another page, which has taken the lock.
    endSending(id);
    return 'failed';
  });
}

async function attempt(item: QueuedUpload): Promise<Outcome> {
  const { type, retries } = item;
  try {
    await deliver(withDate(item));
    telemetry('offline_resend_ok', 'info', '', { type, retries });
    rereadList();
    return 'delivered';
  } catch (error) {
    return noteFailure(item, error);
  }
}

/** Stores the reason of a failed upload with its item, and whether and when it is tried again. */
export async function noteFailure({ id, type }: Pick<QueuedUpload, 'id' | 'type'>, error: unknown): Promise<Outcome> {
  // A cancelled upload doesn't count as a try.
  if (error instanceof UploadCancelled) return 'failed';
  // Neither does a busy recorder, however long the meeting lasts.
  if (error instanceof RecorderBusy) return 'skipped';
  const verdict = verdictOf(error);
  const counts = await countsAsTry(error);
  await changeQueued(id, (stored) => {
    const outcome = afterFailure(stored, error, Date.now(), counts);
    const meta = { type, retries: outcome.retries };
    if (outcome.terminal) telemetry('offline_resend_terminal', 'warn', cutMessage(messageOf(error)), meta);
    else if (outcome.failed) telemetry('offline_resend_giveup', 'warn', messageOf(error), meta);
    return outcome;
  });
  if (verdict === 'account') refusedAt = Date.now();
  return !counts || concernsAll(verdict) ? 'all-failed' : 'failed';
}
