import { App, telemetry, type Recording } from '../core';
import { holdReload, readEnvelope, whenUserLeaves, type ApiEnvelope } from '../net';
import { UPLOAD_LIMITS } from '../pipeline';
import { followWork } from './follow-work';
import { sendFile } from './send-file';
import { dropFile, keepFile, readFile } from './stored-files';
import { ERRORS, type ImportTask } from './task';
import { changeTask, importTasks, removeTask } from './task-list';

// Files that the page itself uploads, one after another.

const files = new Map<string, File>();
let running: { task: ImportTask; scope: AbortController } | null = null;

// What isn't uploaded yet stays on the disk until that user is back.
whenUserLeaves(() => {
  running?.scope.abort(new Error('signed out'));
  files.clear();
});

/** Remembers the file of a new task, also beyond the end of the page. */
export function holdFile(task: ImportTask, file: File): void {
  files.set(task.tid, file);
  void keepFile(task, file);
}

export async function hasFile({ tid }: ImportTask): Promise<boolean> {
  return files.has(tid) || (await readFile(tid)) !== undefined;
}

/** Ends the upload of a task that is no longer wanted, and forgets its file. */
export async function dropUpload(task: ImportTask): Promise<void> {
  if (running?.task === task) running.scope.abort(new Error('not wanted any more'));
  files.delete(task.tid);
  await dropFile(task.tid);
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

const nextTask = () => importTasks().find(({ native, state }) => !native && state === 'queued');

async function send(task: ImportTask, signal: AbortSignal): Promise<void> {
  changeTask(task, { state: 'uploading', pct: 0, err: '' });
  const file = files.get(task.tid) ?? (await readFile(task.tid));
  if (!file) return changeTask(task, { state: 'upload_failed', err: ERRORS.fileGone, retryable: false });
  try {
    const progress = (sent: number) => changeTask(task, sent < 1 ? { pct: Math.min(99, Math.round(sent * 100)) } : { pct: 100, state: 'transcribing' });
    const response = await sendFile(task, file, progress, signal);
    await settle(task, response.status, await readEnvelope<Recording>(response));
  } catch (error) {
    if (signal.aborted) return removeTask(task);
    // The service may have the file nevertheless; the next try under the same key finds that out.
    changeTask(task, { state: 'upload_failed', err: (error as Error).message });
  }
}

async function settle(task: ImportTask, status: number, reply: ApiEnvelope<Recording>): Promise<void> {
  const record = reply.data;
  if (reply.ok && record?.id) {
    await forgetFile(task);
    followWork(task, record);
    void App.loadList({ silent: true }).catch(() => undefined);
    return;
  }
  const message = reply.error?.message || `HTTP ${status}`;
  telemetry('import_upload_failed', 'warn', message.slice(0, 160), { format: task.fmt, status });
  if (record?.id && /没识别到说话|ASR|empty\s+transcript/i.test(message)) {
    await forgetFile(task);
    return changeTask(task, { recId: record.id, state: 'transcribe_failed', err: ERRORS.transcript });
  }
  const refusedForGood = status >= 400 && status < 500 && ![401, 408, 429].includes(status);
  // The next start of the app would otherwise offer it to the service again.
  if (refusedForGood) await forgetFile(task);
  changeTask(task, { state: 'upload_failed', err: refusalText(status, message), retryable: !refusedForGood });
}

async function forgetFile({ tid }: ImportTask): Promise<void> {
  files.delete(tid);
  await dropFile(tid);
}

function refusalText(status: number, message: string): string {
  if (status === 413) return `文件过大，单个文件最多 ${UPLOAD_LIMITS.maxBytes / 1_048_576}MB`;
  return /no_audio_track|没有识别到有效音轨/i.test(message) ? ERRORS.noAudio : message;
}
