import { telemetry, type Recording } from '../core';
import { removeRecording } from '../core/records/remove';
import { track } from '../core/telemetry/track';
import { holdReload, loadTokens, readEnvelope, whenUserLeaves, type ApiEnvelope } from '../net';
import { afterFailure, countsAsTry, isOwn, isServiceReachable, refusalOf, rereadList, UPLOAD_LIMITS, verdictOf, type Verdict } from '../pipeline';
import { followWork } from './follow-work';
import { fileOf, forgetFile, letGo } from './held-files';
import { sendFile } from './send-file';
import { ERRORS, isSentAgain, type ImportTask } from './task';
import { changeTask, importTasks, isListed } from './task-list';

// Files that the page itself uploads, one after another.

let running: { task: ImportTask; scope: AbortController } | null = null;

// What isn't uploaded yet waits until that user is back.
whenUserLeaves(() => running?.scope.abort(new Error('signed out')));

/**
 * Ends the upload of a task that is no longer wanted, and forgets its file. Once all of it is sent, the service makes a
 * recording of it in any case: only the answer tells which one is to be deleted.
 */
export async function dropUpload(task: ImportTask): Promise<void> {
  if (running?.task === task && task.state === 'uploading') running.scope.abort(new Error('not wanted any more'));
  await forgetFile(task);
}

export async function sendQueued(): Promise<void> {
  if (running) return;
  const release = holdReload('import');
  pauses = 0;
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

/** None while nobody is signed in. */
const nextTask = () => (loadTokens().access ? inState('queued')[0] : undefined);

async function send(task: ImportTask, signal: AbortSignal): Promise<void> {
  changeTask(task, { state: 'uploading', pct: 0, err: '', nextRetryAt: 0 });
  const file = await fileOf(task);
  if (!file) return fileGone(task);
  const startedAt = Date.now();
  try {
    const progress = (sent: number) => changeTask(task, sent < 1 ? { pct: Math.min(99, Math.round(sent * 100)) } : { pct: 100, state: 'transcribing' });
    const response = await sendFile(task, file, progress, signal);
    const reply = await readEnvelope<Recording>(response);
    if (reply.ok && reply.data?.id) track('import', 'upload_ok', { format: task.fmt, size: task.size, elapsed_ms: Date.now() - startedAt });
    await settle(task, response.status, reply);
  } catch (error) {
    // Its owner has left; a task that was removed stays removed.
    if (signal.aborted || !isOwn(task.owner)) return wait(task);
    if (!(await isReadable(file))) return fileGone(task);
    // The service may have the file nevertheless; the next try under the same key finds that out.
    await lineBroke(task, error as Error);
  }
}

const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 300_000;
/** Each further one sends the same file from its beginning. */
const MOST_BREAKS = 8;
let breaks = 0;
let waiting = 0;

/** Nothing else would get through now: the whole batch waits, and goes on by itself. */
async function lineBroke(task: ImportTask, { message }: Error): Promise<void> {
  if (task.pct > 0 && breaks >= MOST_BREAKS && (await isServiceReachable())) {
    breaks = 0;
    countFailure(task, 0, message);
    return changeTask(task, { state: 'upload_failed', err: message });
  }
  for (const one of [task, ...inState('queued')]) changeTask(one, { state: 'waiting_network', pct: 0 });
  clearTimeout(waiting);
  waiting = window.setTimeout(sendWaiting, Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** breaks++));
}

function sendWaiting(): void {
  clearTimeout(waiting);
  waiting = 0;
  for (const task of inState('waiting_network')) wait(task);
  void sendQueued();
}

/** Whoever signs in again while something keeps this page was away when the pause after a failure ended. */
export const sendAfterPause = (): void => (waiting === 0 ? sendWaiting() : void sendQueued());

/** The network is back, or the user, who may have brought it along. */
export function goOnSending(): void {
  breaks = 0;
  sendWaiting();
  sendDue();
}

export function sendDue(): void {
  const due = inState('upload_failed').filter(isSentAgain);
  due.forEach(wait);
  if (due.length > 0) void sendQueued();
}

/** Many small files are more than the service takes in a minute. Each try sends a whole file, so that they are counted. */
const MOST_PAUSES = 5;
let pauses = 0;

const pauseFor = (seconds = 30) => new Promise<void>((resolve) => setTimeout(resolve, Math.min(300, Math.max(1, seconds)) * 1000));

function fileGone(task: ImportTask): void {
  letGo(task);
  changeTask(task, { state: 'upload_failed', err: ERRORS.fileGone, retryable: false });
}

const isReadable = (file: File) => file.slice(0, 1).arrayBuffer().then(() => true, () => false);

/** Goes on by itself, here or at the next start, once its owner is signed in again. */
const wait = (task: ImportTask) => changeTask(task, { state: 'queued', pct: 0, err: '' });

async function settle(task: ImportTask, status: number, reply: ApiEnvelope<Recording>): Promise<void> {
  const record = reply.data;
  if (reply.ok && record?.id) {
    pauses = breaks = 0;
    if (!isListed(task)) return void (await removeRecording(record.id));
    // In this order: a page killed in between knows that the service has the file.
    followWork(task, record);
    rereadList();
    return forgetFile(task);
  }
  if (status === 401 && !loadTokens().access) return wait(task);
  const refusal = refusalOf(reply, status);
  const verdict = verdictOf(refusal);
  if (verdict === 'throttled' && pauses++ < MOST_PAUSES) {
    wait(task);
    return pauseFor(reply.error?.retryAfter);
  }
  const { message } = refusal;
  countFailure(task, status, message);
  if (record?.id && /没识别到说话|ASR|empty\s+transcript/i.test(message)) {
    changeTask(task, { recId: record.id, state: 'transcribe_failed', err: ERRORS.transcript });
    return forgetFile(task);
  }
  // The next start of the app would otherwise offer it to the service again.
  if (verdict === 'final') await forgetFile(task);
  const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, refusal, Date.now(), await countsAsTry(refusal));
  const stopped = { state: 'upload_failed', err: verdict === 'throttled' ? '请求过于频繁' : refusalText(status, message, verdict) } as const;
  changeTask(task, { ...stopped, retryable: verdict !== 'final', retries, nextRetryAt });
  // The service takes nothing of this account: the others would only be sent in vain.
  if (verdict === 'account') for (const one of inState('queued')) changeTask(one, stopped);
}

/** The user has tried one of them again: those that were stopped with it, without a try of their own, go on too. */
export async function sendAgain(task: ImportTask): Promise<void> {
  const { err } = task;
  const stoppedWithIt = inState('upload_failed').filter((one) => !one.retries && one.err === err);
  for (const one of [task, ...stoppedWithIt]) wait(one);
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
