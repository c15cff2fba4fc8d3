import { recordings } from '../core';
import { listedUnder } from '../core/records/listed-under';
import { apiBase, deletedUser, identified, KestroAuth, ServiceError, within } from '../net';
import { whileUserStays } from '../net/user-change';
import { injected, type NativeImportItem, type StagedFile } from '../shell';
import { afterFailure, isOwn, isServiceReachable, ownCheck, recordingOwner, rereadList, UNKNOWN } from '../pipeline';
import { followWork, waitFor } from './follow-work';
import { noteListed, noteNativeImports, noteOrder, type NativeImportNote } from './native-notes';
import { fileName, humanImportError, normalizeRecordId } from './shell-reports';
import { ERRORS, extensionOf } from './task';
import type { ImportState, ImportTask } from './task';
import { addTask, changeTask, importTasks, ownerlessTasks } from './task-list';

// The shell copies chosen files and uploads them in the background, even while the app is closed. The page shows the states
// that the shell reports.

const CALL_MS = 10_000;
const PICK_MS = 600_000;
const SYNC_MS = 2000;

/** Limits the time of a call. `label` becomes part of the error message for the user. */
const call = <Result>(label: string, asked: Promise<Result>, ms = CALL_MS): Promise<Result> => within(ms, asked, `${label}超时`);

/** An import in the shell's list; `recordId` is "" before the service has the file. */
type Item = NativeImportItem & { recordId: string };

/** All of the shell's imports, of any user. */
async function listedImports(): Promise<Item[]> {
  const { items } = (await call('读取导入任务', injected.ask('listImportTasks'))) ?? {};
  const listed = identified(items, { texts: ['name', 'clientRef'], numbers: ['size', 'createdAt', 'progress'] });
  return listed.map((item) => ({ ...item, recordId: normalizeRecordId(item.recordId) }));
}

/** The shell can't renew the token of a background upload. */
const freshToken = () => KestroAuth.freshAccess().catch(() => '');

export async function pickFiles(): Promise<{ items: StagedFile[]; rejected: unknown[] }> {
  noteOrder('picker');
  const { items, rejected = [] } = (await call('选择并暂存文件', injected.ask('pickImportFiles'), PICK_MS)) ?? {};
  return { items: identified(items, { texts: ['name'], numbers: ['size', 'createdAt'] }), rejected };
}

export const cancelInShell = (id: string, label = '取消导入') => call(label, injected.ask('cancelImportTask', id));

/** The ids of copied files that the shell hasn't been told to upload, by its last list. */
let staged = new Set<string>();
/** The ids that this page has told the shell to upload. */
const started = new Set<string>();

export async function startInShell(tasks: ImportTask[], generateSummary: boolean): Promise<void> {
  const ids = tasks.map(({ nativeId }) => nativeId);
  for (const id of ids) started.add(id);
  noteNativeImports(ids, { owner: recordingOwner(), generateSummary });
  const token = await freshToken();
  // Another user may have signed in since. The next sync starts the uploads for their owner.
  if (!tasks.every(({ owner }) => isOwn(owner))) return ids.forEach((id) => started.delete(id));
  await noteRefusal(tasks, call('启动导入', injected.ask('startImportTasks', ids, apiBase(), token, 'auto', generateSummary)));
}

/** When the shell refuses a call or doesn't answer, the tasks are retried after a pause. */
async function noteRefusal(tasks: ImportTask[], asked: Promise<unknown>): Promise<void> {
  try {
    await asked;
  } catch (error) {
    for (const task of tasks) {
      const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, error, Date.now(), false);
      changeTask(task, { state: 'upload_failed', err: (error as Error).message, retries, nextRetryAt });
    }
  }
}

/** Cancels the imports of a user who has deleted their account. */
export async function cancelAllOfDeleted(): Promise<void> {
  const user = deletedUser();
  if (!user) return;
  const items = await listedImports();
  const notes = await noteListed(items);
  for (const { id } of items) if (notes[id]?.owner === user) await cancelInShell(id);
}

/** Starts confirmed imports whose page ended before it could start them. */
function startConfirmed(): void {
  for (const task of importTasks()) {
    const isWaiting = task.state === 'queued' && staged.has(task.nativeId) && !started.has(task.nativeId);
    if (isWaiting) void startInShell([task], task.generateSummary);
  }
}

/** Uploads the file again with a new token, for the last one may have expired during a long upload. */
export async function retryInShell(task: ImportTask): Promise<void> {
  const { nativeId, owner, generateSummary, retries } = task;
  // With a known record, a later step has failed.
  const arrived = task.recId === null && listedUnder(task.clientRef);
  if (arrived) return followWork(task, arrived);
  changeTask(task, { state: 'queued', pct: 0, err: '', nextRetryAt: 0 });
  if (staged.has(nativeId)) return startInShell([task], generateSummary);
  // Without the time of the next upload: a failure of this one then counts even if the app is killed before it.
  noteNativeImports([nativeId], { owner, generateSummary, retries });
  const token = await freshToken();
  if (!isOwn(owner)) return;
  await noteRefusal([task], call('重试导入', injected.ask('retryImportTask', nativeId, token)));
}

/** The user has confirmed that the import is their own. One that the shell hasn't begun is started by the next sync. */
export async function claimInShell(task: ImportTask): Promise<void> {
  const owner = recordingOwner();
  noteNativeImports([task.nativeId], { owner, generateSummary: true });
  changeTask(task, { owner });
  if (task.state !== 'queued') await retryInShell(task);
}

/** Lists imports with an unknown owner. They are only uploaded after the user has claimed them. */
function showOwnerless(items: Item[]): void {
  const known = new Set(ownerlessTasks().map(({ nativeId }) => nativeId));
  for (const item of items) {
    const isStaged = item.state === 'staged';
    if (known.has(item.id) || !(isStaged || isUnsent(item))) continue;
    addTask({ ...newNativeTask(item), owner: UNKNOWN, state: isStaged ? 'queued' : 'upload_failed' });
  }
}

/** Finds the records of uploads whose reply was lost. */
function adoptListed(): void {
  for (const task of importTasks().filter(({ native, state, recId }) => native && state === 'upload_failed' && recId === null)) {
    const record = listedUnder(task.clientRef);
    if (record) followWork(task, record);
  }
}

/** Reads the shell's list every two seconds, for the recording card adds imports at any time. */
export function mirrorShell(onStaged: (files: StagedFile[]) => void): void {
  const round = async () => {
    await sync(onStaged).catch(() => undefined);
    setTimeout(round, SYNC_MS);
  };
  void round();
}

export async function sync(onStaged: (files: StagedFile[]) => void): Promise<void> {
  const items = await listedImports();
  const notes = await noteListed(items);
  // At once, because the user may claim an import during the waits below: it would be listed a second time.
  showOwnerless(items.filter(({ id }) => notes[id]?.owner === UNKNOWN));
  // The list may have thousands of items: no storage access and no search per item.
  const isMine = ownCheck();
  // The shell may still list imports of records that the user has just deleted.
  const own = items.filter(({ id, recordId }) => isMine(notes[id]?.owner) && !recordings.isHidden(recordId));
  const known = new Map(importTasks().map((task) => [task.nativeId, task]));
  const byRecord = new Map(importTasks().map((task) => [task.recId, task]));
  const isOver = ({ id, state }: Item) => state === 'done' && known.get(id)?.state === 'done';
  // The shell reports the same failure for a refusal and for an unreachable service.
  const hasFailed = own.some((item) => isUnsent(item) && known.get(item.id)?.state !== 'upload_failed');
  const counts = hasFailed && (await whileUserStays(isServiceReachable()));
  let created = false;
  for (const item of own.filter((one) => one.state !== 'staged' && !isOver(one))) {
    const task = known.get(item.id) ?? byRecord.get(item.recordId);
    created = applyItem(item, task, notes[item.id], counts) || created;
  }
  // After a failure, too: if only the reply was lost, the list has the recording by the time the user taps on "retry".
  if (created || counts) rereadList();
  const waiting = own.filter(({ state }) => state === 'staged');
  staged = new Set(waiting.map(({ id }) => id));
  startConfirmed();
  adoptListed();
  if (waiting.length) onStaged(waiting);
}

/** Applies the shell's state to its task. True when the list of recordings has changed. */
function applyItem(
  item: Item,
  known: ImportTask | undefined,
  note: NativeImportNote | undefined,
  counts: boolean,
): boolean {
  // After a restart of the app, a counted failure isn't counted again, and its pause isn't prolonged.
  const isCounted = note?.nextRetryAt !== undefined;
  const task = known ?? addTask({ ...newNativeTask(item), ...note, ...(isCounted && { state: 'upload_failed' }) });
  const state = stateOfItem(item);
  if (task.state === 'done' && state !== 'done') {
    // The record is finished. Unless cancelled, the shell's failure would be shown at every start.
    if (item.state === 'failed') void cancelInShell(item.id).catch(() => undefined);
    return false;
  }
  const recId = item.recordId || task.recId;
  const isNew = recId !== null && task.recId === null;
  const isDone = state === 'done' && task.state !== 'done';
  const hasFailed = state === 'upload_failed' && recId === null;
  const err = humanImportError(item.errorCategory, item.errorMessage);
  changeTask(task, {
    // A task that was found by its record may not have the shell's id yet.
    native: true,
    nativeId: item.id,
    state,
    recId,
    pct: state === 'done' ? 100 : Math.max(0, Math.min(100, item.progress ?? 0)),
    retryable: item.retryable !== false,
    errorCategory: item.errorCategory ?? '',
    sourceKind: item.sourceKind || task.sourceKind,
    // "No content" can't be the reason before the service has the file.
    err: hasFailed && err === ERRORS.noContent ? '' : err,
    ...(hasFailed && task.state !== state && countFailure(item, task, note, counts)),
  });
  if (isNew && state !== 'done') waitFor(task, { id: recId });
  return isNew || isDone;
}

type NextTry = Pick<ImportTask, 'retries' | 'nextRetryAt'>;

function countFailure(item: Item, task: ImportTask, note: NativeImportNote | undefined, counts: boolean): NextTry {
  const { id, retryable, errorMessage = '' } = item;
  const error = new ServiceError(errorMessage, 0, '');
  const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, error, Date.now(), counts);
  const next = { retries, nextRetryAt: retryable === false ? 0 : nextRetryAt };
  noteNativeImports([id], { generateSummary: task.generateSummary, ...note, ...next });
  return next;
}

export function newNativeTask({ id, size, ...item }: Pick<StagedFile, 'id' | 'size'> & Partial<NativeImportItem>): ImportTask {
  const name = fileName(item);
  return {
    tid: id,
    nativeId: id,
    native: true,
    name,
    size,
    fmt: extensionOf(name),
    dur: 0,
    state: 'queued',
    pct: 0,
    recId: null,
    clientRef: item.clientRef || id,
    owner: recordingOwner(),
    err: '',
    retryable: true,
    errorCategory: '',
    sourceKind: item.sourceKind ?? '',
    createdAt: item.createdAt,
    language: 'auto',
    generateSummary: true,
  };
}

const isUnsent = (item: Item) => stateOfItem(item) === 'upload_failed' && !item.recordId;

const SHELL_STATES: readonly string[] = [
  'queued', 'waiting_network', 'uploading', 'uploaded', 'processing', 'probing', 'normalizing', 'transcribing', 'summarizing', 'done',
] satisfies ImportState[];

function stateOfItem({ state, errorCategory }: Pick<NativeImportItem, 'state' | 'errorCategory'>): ImportState {
  const hasRecord = errorCategory === 'summary_failed' || errorCategory === 'transcribe_failed';
  if (state === 'failed') return hasRecord ? errorCategory : 'upload_failed';
  return SHELL_STATES.includes(state) ? (state as ImportState) : 'queued';
}
