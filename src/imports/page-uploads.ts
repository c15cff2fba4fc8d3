import { telemetry, type Recording } from '../core';
import { listedUnder, lookForArrived } from '../core/records/listed-under';
import { removeRecording } from '../core/records/remove';
import { track } from '../core/telemetry/track';
import { holdReload, loadTokens, newKey, whenUserLeaves, type ApiEnvelope, type ServiceError } from '../net';
import {
  afterFailure, concernsAll, countsAsTry, createdRecord, isDue, isOwn, isServiceReachable, rereadList, UPLOAD_LIMITS, verdictOf,
  type Verdict,
} from '../pipeline';
import { followWork } from './follow-work';
import { fileOf, forgetFile, isChosenHere, releaseFile } from './held-files';
import { sendFile } from './send-file';
import { newNativeTask, retryInShell } from './shell-importer';
import { ERRORS, type ImportTask } from './task';
import { changeTask, importTasks, isListed } from './task-list';

// Uploads the page's own imports, one after another.

interface Upload {
  task: ImportTask;
  scope: AbortController;
  /** The page was left or shown again meanwhile. Phones cut off the uploads of hidden pages. */
  wasLeft?: boolean;
}

let running: Upload | null = null;

document.addEventListener('visibilitychange', () => running && (running.wasLeft = true));

// The remaining imports wait until their owner signs in again.
whenUserLeaves(() => running?.scope.abort(new Error('signed out')));

/** A task whose file the page uploads. */
export const newPageTask = (name: string, size = 0): ImportTask => ({
  ...newNativeTask({ id: `imp_${newKey()}`, name, size, clientRef: newKey(), sourceKind: 'file' }),
  nativeId: '',
  native: false,
});

/**
 * Aborts the upload of a removed task, and deletes its file. A file that is completely sent becomes a recording in any case:
 * the upload then goes on, for only its answer names the recording to delete.
 */
export async function dropUpload(task: ImportTask): Promise<void> {
  if (running?.task === task && task.state === 'uploading') running.scope.abort(new Error('not wanted any more'));
  await forgetFile(task);
}

export async function sendQueued(): Promise<void> {
  if (running) return;
  const release = holdReload('import');
  try {
    for (let task = nextTask(); task; task = nextTask()) {
      running = { task, scope: new AbortController() };
      await send(task, running.scope.signal);
    }
  } finally {
    running = null;
    release();
  }
}

const inState = (state: ImportTask['state']) => importTasks().filter((task) => !task.native && task.state === state);

/** Undefined without a sign-in. */
const nextTask = () => (loadTokens().access ? inState('queued')[0] : undefined);

async function send(task: ImportTask, signal: AbortSignal): Promise<void> {
  // Each try sets the time of the next one. An ended page may have tried, too.
  const isFirstTry = task.nextRetryAt === undefined && isChosenHere(task);
  changeTask(task, { state: 'uploading', pct: 0, err: '', nextRetryAt: 0 });
  const file = await fileOf(task);
  if (!file) return fileGone(task);
  const startedAt = Date.now();
  try {
    // Cheaper than a failing upload, which may have 500 MB.
    if (!(await isServiceReachable())) throw new Error('unreachable');
    if (!isFirstTry) await lookForArrived();
    const arrived = listedUnder(task.clientRef);
    if (arrived) return await accepted(task, arrived);
    const progress = (sent: number) =>
      changeTask(task, sent < 1 ? { pct: Math.min(99, Math.round(sent * 100)) } : { pct: 100, state: 'transcribing' });
    const reply = await sendFile(task, file, progress, signal);
    let record: Recording;
    try {
      record = createdRecord(reply);
    } catch (refusal) {
      return await refused(task, refusal as ServiceError);
    }
    track('import', 'upload_ok', { format: task.fmt, size: task.size, elapsed_ms: Date.now() - startedAt });
    await accepted(task, record);
  } catch (error) {
    // The user has signed out, or has removed the task.
    if (signal.aborted || !isOwn(task.owner)) return requeue(task);
    if (!(await isReadable(file))) return fileGone(task);
    // The service may have received the file: then the next try finds its record in the list.
    await waitForNetwork(task, error as Error);
  }
}

const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 300_000;
let pauses = 0;
let retryTimer = 0;
/** Uploads that may break off by themselves before an import is given up: each one sends the whole file again. */
const MAX_BROKEN = 8;
let broken = 0;

/** While the service can't be reached or refuses everything, all uploads wait for growing pauses. */
async function waitForNetwork(task: ImportTask, { message }: Error): Promise<void> {
  if (task.pct > 0 && !running?.wasLeft && ++broken > MAX_BROKEN && (await isServiceReachable())) {
    broken = pauses = 0;
    countFailure(task, 0, message);
    return changeTask(task, { state: 'upload_failed', err: message });
  }
  for (const one of [task, ...inState('queued')]) changeTask(one, { state: 'waiting_network', pct: 0 });
  clearTimeout(retryTimer);
  retryTimer = window.setTimeout(sendWaiting, Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** pauses++));
}

function sendWaiting(): void {
  clearTimeout(retryTimer);
  retryTimer = 0;
  for (const task of inState('waiting_network')) requeue(task);
  void sendQueued();
}

/** After a new sign-in: the pause may have ended while nobody was signed in, when nothing could be sent. */
export const sendAfterPause = (): void => (retryTimer === 0 ? sendWaiting() : void sendQueued());

/** For the return of the network or the user: retries without a pause. */
export function resumeSending(): void {
  pauses = 0;
  sendWaiting();
  void sendDue();
}

/** The pause after a failed upload has ended, and no record has been found for it. */
const isDueAgain = ({ state, recId, nextRetryAt }: ImportTask) =>
  state === 'upload_failed' && recId === null && !!nextRetryAt && isDue({ nextRetryAt }, Date.now());

/** Repeats failed uploads, also those of the shell. Each one in vain would send a whole file: a tiny request asks first. */
export async function sendDue(): Promise<void> {
  // Without a sign-in, the service refuses every upload.
  const due = () => (loadTokens().access ? importTasks().filter(isDueAgain) : []);
  if (due().length === 0 || !(await isServiceReachable())) return;
  if (due().some(({ native }) => native)) await lookForArrived();
  // Meanwhile, the session may have ended, or the user may have retried some of them.
  for (const task of due()) {
    if (task.native) void retryInShell(task);
    else requeue(task);
  }
  await sendQueued();
}

function fileGone(task: ImportTask): void {
  releaseFile(task);
  changeTask(task, { state: 'upload_failed', err: ERRORS.fileGone, retryable: false });
}

const isReadable = (file: File) => file.slice(0, 1).arrayBuffer().then(() => true, () => false);

/** The next run of `sendQueued` uploads the task, after a restart too. */
const requeue = (task: ImportTask) => changeTask(task, { state: 'queued', pct: 0, err: '' });

async function accepted(task: ImportTask, record: Recording): Promise<void> {
  broken = pauses = 0;
  if (!isListed(task)) return void (await removeRecording(record.id));
  // The record id is stored before the file is deleted: a page killed in between must not ask for the file again.
  followWork(task, record);
  rereadList();
  return forgetFile(task);
}

async function refused(task: ImportTask, refusal: ServiceError): Promise<void> {
  const { status, message } = refusal;
  if (status === 401 && !loadTokens().access) return requeue(task);
  if (!(await countsAsTry(refusal))) return waitForNetwork(task, refusal);
  const { data: record } = (refusal.cause ?? {}) as ApiEnvelope<Recording>;
  const verdict = verdictOf(refusal);
  countFailure(task, status, message);
  if (record?.id && /没识别到说话|ASR|empty\s+transcript/i.test(message)) {
    changeTask(task, { recId: record.id, state: 'transcribe_failed', err: ERRORS.transcript });
    return forgetFile(task);
  }
  // A kept file would be uploaded again at the next start.
  if (verdict === 'final') await forgetFile(task);
  const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, refusal, Date.now());
  const err = verdict === 'throttled' ? '请求过于频繁' : refusalText(status, message, verdict);
  const stopped = { state: 'upload_failed', err } as const;
  changeTask(task, { ...stopped, retryable: verdict !== 'final', retries, nextRetryAt });
  if (concernsAll(verdict)) for (const one of inState('queued')) changeTask(one, { ...stopped, nextRetryAt });
}

/** Retries a task, and those that were stopped together with it without an upload of their own. */
export async function sendAgain(task: ImportTask): Promise<void> {
  const { err } = task;
  const stoppedWithIt = inState('upload_failed').filter((one) => !one.retries && one.err === err);
  for (const one of [task, ...stoppedWithIt]) requeue(one);
  await sendQueued();
}

function countFailure({ fmt: format }: ImportTask, status: number, text: string): void {
  const message = text.slice(0, 160);
  telemetry('import_upload_failed', 'warn', message, { format, status });
  track('import', 'upload_failed', { format, status, message });
}

function refusalText(status: number, message: string, verdict: Verdict): string {
  if (status === 413 && verdict === 'final') return `文件过大，单个文件最多 ${UPLOAD_LIMITS.maxBytes / 1_048_576}MB`;
  return /no_audio_track|没有识别到有效音轨/i.test(message) ? ERRORS.noAudio : message;
}
