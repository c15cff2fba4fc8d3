import { recordings } from '../core';
import { listedUnder } from '../core/records/listed-under';
import { apiBase, deletedUser, KestroAuth, ServiceError, within } from '../net';
import { injected, type NativeImportItem, type StagedFile } from '../shell';
import { afterFailure, isOwn, isServiceReachable, ownCheck, recordingOwner, rereadList, UNKNOWN } from '../pipeline';
import { followWork, waitFor } from './follow-work';
import { noteListed, noteNativeImports, noteOrder, type NativeImportNote } from './native-notes';
import { ERRORS, extensionOf, humanImportError, isSentAgain, nameOf, normalizeRecordId, type ImportState, type ImportTask } from './task';
import { addTask, changeTask, importTasks, ownerlessTasks, removeTask } from './task-list';

// The shell copies chosen files into a store of its own and uploads them in the background, also while the app is
// closed. The page shows what the shell reports.

const CALL_MS = 10_000;
const PICK_MS = 600_000;
const SYNC_MS = 2000;

/** Names the call that took too long: it is what the user then reads. */
function call<Result>(label: string, asked: Promise<Result> | undefined, ms = CALL_MS): Promise<Result | undefined> {
  return within(ms, Promise.resolve(asked), `${label}超时`);
}

/** An upload in the background can't renew its sign-in by itself. */
const freshToken = () => KestroAuth.freshAccess().catch(() => '');

export function pickFiles() {
  noteOrder('picker');
  return call('选择并暂存文件', injected()?.pickImportFiles?.(), PICK_MS);
}

export const cancelInShell = (id: string, label = '取消导入') => call(label, injected()?.cancelImportTask?.(id));

/** Files that the shell has copied, and that it wasn't yet told to send, as far as it has said. */
let staged = new Set<string>();
/** What this page has told it to send. */
const started = new Set<string>();

export async function startInShell(tasks: ImportTask[], generateSummary: boolean): Promise<void> {
  const ids = tasks.map(({ nativeId }) => nativeId);
  for (const id of ids) started.add(id);
  noteNativeImports(ids, { owner: recordingOwner(), generateSummary });
  const token = await freshToken();
  // Somebody else may have signed in since. The next look at the shell's list starts them for their owner.
  if (!tasks.every(({ owner }) => isOwn(owner))) return ids.forEach((id) => started.delete(id));
  await untilTaken(tasks, call('启动导入', injected()?.startImportTasks?.(ids, apiBase(), token, 'auto', generateSummary)));
}

/** A shell that doesn't answer, or refuses, says nothing of the files: it is asked again after a while. */
async function untilTaken(tasks: ImportTask[], asked: Promise<unknown>): Promise<void> {
  try {
    await asked;
  } catch (error) {
    for (const task of tasks) {
      const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, error, Date.now(), false);
      changeTask(task, { state: 'upload_failed', err: (error as Error).message, retries, nextRetryAt });
    }
  }
}

/** Their user has deleted the account. */
export async function cancelAllOfDeleted(): Promise<void> {
  const user = deletedUser();
  if (!user) return;
  const { items = [] } = (await call('读取导入任务', injected()?.listImportTasks?.())) ?? {};
  const notes = await noteListed(items);
  for (const { id } of items) if (notes[id]?.owner === user) await cancelInShell(id);
}

/** The page may have been ended between the user's confirmation and the start. */
function startConfirmed(): void {
  for (const task of importTasks()) {
    if (task.state === 'queued' && staged.has(task.nativeId) && !started.has(task.nativeId)) void startInShell([task], task.generateSummary);
  }
}

export async function retryInShell(task: ImportTask): Promise<void> {
  changeTask(task, { state: 'queued', pct: 0, err: '', nextRetryAt: 0 });
  if (staged.has(task.nativeId)) return startInShell([task], task.generateSummary);
  const token = await freshToken();
  if (!isOwn(task.owner)) return;
  await untilTaken([task], call('重试导入', injected()?.retryImportTask?.(task.nativeId, token)));
}

/** Who is signed in says that it is theirs. One that was never confirmed is shown for that first, by the next look. */
export async function claimInShell(task: ImportTask): Promise<void> {
  const owner = recordingOwner();
  noteNativeImports([task.nativeId], { owner, generateSummary: true });
  if (task.state === 'queued') return removeTask(task);
  changeTask(task, { owner });
  await retryInShell(task);
}

/** What the shell sends, it sends to its owner's account. The rest waits for its user's word. */
function showOwnerless(items: NativeImportItem[]): void {
  const known = new Set(ownerlessTasks().map(({ nativeId }) => nativeId));
  for (const item of items) {
    const isStaged = item.state === 'staged';
    if ((isStaged || isUnsent(item)) && !known.has(item.id)) addTask({ ...newNativeTask(item), owner: UNKNOWN, state: isStaged ? 'queued' : 'upload_failed' });
  }
}

/** The sign-in that the shell was given may have ended during a long transfer: each try gets a new one. */
function goOnWithFailed(): void {
  for (const task of importTasks().filter(({ native, state, recId }) => native && state === 'upload_failed' && recId === null)) {
    const record = listedUnder(task.clientRef);
    if (record) followWork(task, record);
    else if (navigator.onLine && isSentAgain(task)) void retryInShell(task);
  }
}

/** Looks into the shell's list for the life of the page: the recording card fills it too. */
export function mirrorShell(onStaged: (files: StagedFile[]) => void): void {
  const round = async () => {
    await sync(onStaged).catch(() => undefined);
    setTimeout(round, SYNC_MS);
  };
  void round();
}

export async function sync(onStaged: (files: StagedFile[]) => void): Promise<void> {
  const { items = [] } = (await call('读取导入任务', injected()?.listImportTasks?.())) ?? {};
  const notes = await noteListed(items);
  // There may be thousands: nothing is read from the disk, nor searched in their whole list, for each of them.
  const isMine = ownCheck();
  // The shell hears of a deleted recording a little later than the page.
  const own = items.filter(({ id, recordId }) => id && isMine(notes[id]?.owner) && !recordings.isHidden(normalizeRecordId(recordId)));
  const known = new Map(importTasks().map((task) => [task.nativeId, task]));
  const ofRecord = new Map(importTasks().map((task) => [task.recId, task]));
  const isOver = ({ id, state }: NativeImportItem) => state === 'done' && known.get(id)?.state === 'done';
  // The shell doesn't tell a refusal from a service that is out of reach.
  const hasFailed = own.some((item) => isUnsent(item) && known.get(item.id)?.state !== 'upload_failed');
  const counts = hasFailed && (await isServiceReachable());
  let created = false;
  for (const item of own.filter((one) => one.state !== 'staged' && !isOver(one))) {
    created = takeOver(item, known.get(item.id) ?? ofRecord.get(normalizeRecordId(item.recordId)), notes[item.id], counts) || created;
  }
  if (created) rereadList();
  showOwnerless(items.filter(({ id }) => notes[id]?.owner === UNKNOWN));
  const waiting = own.filter(({ state }) => state === 'staged');
  staged = new Set(waiting.map(({ id }) => id));
  startConfirmed();
  goOnWithFailed();
  if (waiting.length) onStaged(waiting);
}

/** True when the list of recordings has changed with it. */
function takeOver(item: NativeImportItem, known: ImportTask | undefined, note: NativeImportNote | undefined, counts: boolean): boolean {
  const recordId = normalizeRecordId(item.recordId);
  const task = known ?? addTask({ ...newNativeTask(item), ...note });
  const state = stateOfItem(item);
  if (task.state === 'done' && state !== 'done') {
    // The page has seen what came of it. A failure would be told again at every start.
    if (item.state === 'failed') void cancelInShell(item.id).catch(() => undefined);
    return false;
  }
  const recId = recordId || task.recId;
  const isNew = recId !== null && task.recId === null;
  const isDone = state === 'done' && task.state !== 'done';
  const hasFailed = state === 'upload_failed' && recId === null;
  const err = humanImportError(item.errorCategory, item.errorMessage);
  changeTask(task, {
    // Until now it may have been known by its record alone.
    native: true,
    nativeId: item.id,
    state,
    recId,
    pct: state === 'done' ? 100 : Math.max(0, Math.min(100, Number(item.progress) || 0)),
    retryable: item.retryable !== false,
    errorCategory: item.errorCategory ?? '',
    sourceKind: item.sourceKind || task.sourceKind,
    // Nobody has looked yet whether there is anything to make minutes of.
    err: hasFailed && err === ERRORS.noContent ? '' : err,
    ...(hasFailed && task.state !== state && countFailure(item, task, note, counts)),
  });
  if (isNew && state !== 'done') waitFor(task, { id: recId });
  return isNew || isDone;
}

function countFailure({ id, retryable, errorMessage = '' }: NativeImportItem, task: ImportTask, note: NativeImportNote | undefined, counts: boolean): Pick<ImportTask, 'retries' | 'nextRetryAt'> {
  const { retries, nextRetryAt } = afterFailure({ retries: task.retries ?? 0 }, new ServiceError(errorMessage, 0, ''), Date.now(), counts);
  noteNativeImports([id], { generateSummary: task.generateSummary, ...note, retries });
  return { retries, nextRetryAt: retryable === false ? 0 : nextRetryAt };
}

export function newNativeTask({ id, size, ...item }: StagedFile & Partial<NativeImportItem>): ImportTask {
  const name = nameOf(item);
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

const isUnsent = (item: NativeImportItem) => stateOfItem(item) === 'upload_failed' && !normalizeRecordId(item.recordId);

const SHELL_STATES: readonly string[] = [
  'queued', 'waiting_network', 'uploading', 'uploaded', 'processing', 'probing', 'normalizing', 'transcribing', 'summarizing', 'done',
] satisfies ImportState[];

function stateOfItem({ state, errorCategory }: Pick<NativeImportItem, 'state' | 'errorCategory'>): ImportState {
  if (state === 'failed') return errorCategory === 'summary_failed' || errorCategory === 'transcribe_failed' ? errorCategory : 'upload_failed';
  return SHELL_STATES.includes(state) ? (state as ImportState) : 'queued';
}
