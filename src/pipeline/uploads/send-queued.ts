import { telemetry, toast } from '../../core';
import { loadTokens, whenUserLeaves, within } from '../../net';
import { withLock } from '../../net/lock';
import { isHeard, networkAvailable } from './network';
import { findUpload, heldIds, listAnew, storeHeld, type OfflineUpload } from './offline-store';
import { isOwn } from '../owner';
import { pending } from '../minutes/pending-queue';
import { rereadList } from '../reread-list';
import { deliver } from './deliver';
import { changeQueued, ownQueued } from './queued-uploads';
import { afterFailure, cutMessage, isDue, messageOf, refuseRetry, revived, verdictOf, type RetryRefusal } from './retry-policy';
import { RecorderBusy } from './send';
import { endSending, isLate, lockOf, recordUnderWay, stopSending, TakenBack } from './under-way';

export interface ScanStats {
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

/** So long the others wait for the shell's answer to one. */
const SHELL_MS = 120_000;

let scanning = false;
/** Somebody wants a recording sent that the running scan may already have passed. */
let isWanted = false;
let lastScan: ScanStats | null = null;

export const lastScanStats = () => lastScan;

/** Sends what is due, one after another. While a scan runs, another one only answers with the last result. */
export async function scan(trigger: string): Promise<ScanStats | null> {
  // Signed out, every attempt would be refused and counted.
  if (scanning || !loadTokens().access) return lastScan;
  scanning = true;
  const startedAt = Date.now();
  const stats: ScanStats = { trigger, candidates: 0, claimed: 0, succeeded: 0, failed: 0, skipped: 0, startedAt, finishedAt: 0, elapsedMs: 0 };
  try {
    if (await networkAvailable()) await sendDue(stats);
    else stats.skippedReason = 'network_unavailable';
  } finally {
    stats.finishedAt = Date.now();
    stats.elapsedMs = stats.finishedAt - startedAt;
    lastScan = stats;
    scanning = false;
    // Looking into an empty queue every minute is no news.
    if (stats.candidates > 0) telemetry('offline_scan', stats.failed ? 'warn' : 'info', '', stats);
  }
  if (isWanted) {
    isWanted = false;
    void scan('manual_retry');
  }
  return stats;
}

export async function retry(id: number): Promise<RetryRefusal | ScanStats | null> {
  const item = (await ownQueued()).find((one) => one.id === id);
  if (!item) return null;
  const isHeld = heldIds().includes(id);
  storeHeld();
  const refusal = refuseRetry(item, Date.now());
  // What only this page has can't wait.
  if (refusal && (!isHeld || refusal.reason === 'terminal')) return refusal;
  if (isLate(id)) await stopSending(id);
  await changeQueued(id, revived);
  isWanted = scanning;
  refusedAt = -Infinity;
  return scan('manual_retry');
}

/** For a button: its user hears why a recording isn't sent now. `key` is its id or its upload key. */
export async function sendNow(key: number | string): Promise<void> {
  const item = (await ownQueued()).find(({ id, payload }) => id === key || payload.client_ref === key);
  const answer = item && (await retry(item.id));
  if (!answer || !('reason' in answer)) return;
  if (answer.reason === 'terminal') toast('这段录音超出处理上限，重试也不会成功；原音仍在本机', 4000);
  else toast(`刚试过了，${Math.ceil(answer.waitSec / 60)} 分钟后可以再试`);
}

const REST_MS = 6 * 3_600_000;
/** When the service took nothing of this account: for a while, each further try would only send a whole recording in vain. */
let refusedAt = -Infinity;

whenUserLeaves(() => (refusedAt = -Infinity));

/** As long as nothing speaks against it. */
export async function scanByItself(trigger: string): Promise<void> {
  // The phone's clock may have been set back since.
  if (Math.abs(Date.now() - refusedAt) >= REST_MS) await scan(trigger);
}

async function sendDue(stats: ScanStats): Promise<void> {
  listAnew();
  const items = await ownQueued();
  stats.candidates = items.length;
  for (const item of items) {
    const turn = inTurn(item, attempt);
    const outcome = await (item.type === 'native' ? within(SHELL_MS, turn).catch(() => 'failed' as const) : turn);
    if (outcome === 'skipped') {
      stats.skipped++;
      continue;
    }
    stats.claimed++;
    if (outcome === 'delivered') {
      stats.succeeded++;
      continue;
    }
    stats.failed++;
    if (outcome === 'hopeless') break;
  }
}

/** "hopeless": the others would fare no better now. */
type Outcome = 'skipped' | 'delivered' | 'failed' | 'hopeless';

/** Several pages may share the store: the lock keeps two of them from sending one recording together, and ends with its page. */
function inTurn(listed: OfflineUpload, send: (item: OfflineUpload) => Promise<Outcome>): Promise<Outcome> {
  const { id } = listed;
  return withLock(lockOf(id), async (isFree) => {
    if (!isFree || recordUnderWay(listed)) return 'skipped';
    // Since the scan began, another page may have sent it, or another person signed in.
    const item = await findUpload(id);
    if (!item || !isOwn(item.userId) || !isDue(item, Date.now())) return 'skipped';
    // Its recorder is just being stopped, or has only now given the sound.
    if (item.type === 'native' && item.payload.id in pending.claimedNativeIds()) return 'skipped';
    return send(item);
  }, true).catch(() => {
    // Taken back, maybe in another page.
    endSending(id);
    return 'failed';
  });
}

async function attempt(item: OfflineUpload): Promise<Outcome> {
  const { id, type, retries } = item;
  try {
    await deliver(item);
    telemetry('offline_resend_ok', 'info', '', { type, retries });
    rereadList();
    return 'delivered';
  } catch (error) {
    // Nothing has failed: it may be sent again at once.
    if (error instanceof TakenBack) return 'failed';
    // Nor has anything been tried: the next scan asks again, however long a meeting lasts.
    if (error instanceof RecorderBusy) return 'skipped';
    const verdict = verdictOf(error);
    const counts = await isHeard(error);
    await changeQueued(id, (stored) => {
      const outcome = afterFailure(stored, error, Date.now(), counts);
      const meta = { type, retries: outcome.retries };
      if (outcome.terminal) telemetry('offline_resend_terminal', 'warn', cutMessage(messageOf(error)), meta);
      else if (outcome.failed) telemetry('offline_resend_giveup', 'warn', messageOf(error), meta);
      return outcome;
    });
    if (verdict === 'account') refusedAt = Date.now();
    return !counts || verdict === 'account' || verdict === 'throttled' ? 'hopeless' : 'failed';
  }
}
