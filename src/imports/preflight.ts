import { App, toast } from '../core';
import { track } from '../core/telemetry/track';
import { newKey, whenUserLeaves } from '../net';
import type { StagedFile } from '../shell';
import { probeDuration, refuseFile, refuseLength } from './checks';
import { holdFile } from './held-files';
import { sendQueued } from './page-uploads';
import { closePreflightSheet, drawPreflightSheet, isChecked } from './preflight-sheet';
import { cancelInShell, newNativeTask, pickFiles, startInShell } from './shell-importer';
import { extensionOf, nameOf, type ImportTask } from './task';
import { addTask, importTasks } from './task-list';

/** A file that waits for the user's confirmation: chosen in the page, or staged by the shell. */
export interface DraftFile {
  key: string;
  name: string;
  size: number;
  /** Seconds; 0 when it can't be told, undefined while it is being read. */
  duration?: number;
  source: File | StagedFile;
}

export interface Refusal {
  name: string;
  why: string;
}

export interface Preflight {
  files: DraftFile[];
  refused: Refusal[];
  wantsSummary: boolean;
}

const nothing = (): Preflight => ({ files: [], refused: [], wantsSummary: true });

let draft = nothing();
/** Shell files that were refused or taken out; the shell may list them a little longer. */
const settled = new Set<string>();

// The next person must not confirm them. What the shell has staged is shown again to its owner.
whenUserLeaves(() => {
  draft = nothing();
  closePreflightSheet();
});

/** Each of several messages has its time. */
const TOAST_MS = 2400;

const isStaged = (source: File | StagedFile): source is StagedFile => !(source instanceof File);

function draftOf(source: File | StagedFile): DraftFile {
  const { name, size } = source;
  const changedAt = isStaged(source) ? source.createdAt : source.lastModified;
  return { key: `${name}:${size}:${changedAt ?? 0}`, name: nameOf(source), size: size || 0, source, ...(isStaged(source) && { duration: 0 }) };
}

/** Checks files and shows them at once; their lengths follow as they become known. */
export function addFiles(sources: (File | StagedFile)[]): void {
  const added: DraftFile[] = [];
  const reasons: string[] = [];
  for (const file of sources.map(draftOf)) {
    const isDouble = draft.files.some(({ key }) => key === file.key);
    const why = refuseFile(file) ?? (isDouble ? '重复文件' : null);
    if (why) {
      refuse(file, why);
      reasons.push(why);
      continue;
    }
    draft.files.push(file);
    added.push(file);
  }
  if (reasons.length) track('import', 'file_rejected', { count: reasons.length, reasons: reasons.slice(0, 5) });
  draw();
  for (const file of added.filter(({ duration }) => duration === undefined)) void readLength(file);
}

async function readLength(file: DraftFile): Promise<void> {
  file.duration = await probeDuration(file.source as File);
  if (!draft.files.includes(file)) return;
  const why = refuseLength(file.duration);
  if (why) {
    draft.files = draft.files.filter((one) => one !== file);
    refuse(file, why);
    track('import', 'file_rejected', { count: 1, reasons: [why] });
  }
  draw();
}

function refuse({ name, source }: DraftFile, why: string): void {
  draft.refused.push({ name, why });
  discard([source]);
}

/** Drops the shell's copies; the user's own files are never touched. */
function discard(sources: (File | StagedFile)[]): void {
  for (const { id } of sources.filter(isStaged)) {
    settled.add(id);
    cancelInShell(id, '清理暂存文件').catch((error: Error) => toast(error.message || '暂存文件清理失败'));
  }
}

/** Takes in what the shell has staged; gives how many files were already there. */
export function addStaged(items: StagedFile[]): number {
  const known = new Set([...settled, ...importTasks().map(({ nativeId }) => nativeId), ...draft.files.map(({ source }) => isStaged(source) && source.id)]);
  const fresh = items.filter(({ id }) => id && !known.has(id));
  if (fresh.length) addFiles(fresh);
  return fresh.length ? 0 : items.length;
}

export async function pickInShell(): Promise<void> {
  try {
    const { items = [], rejected = [] } = (await pickFiles()) ?? {};
    // The user wants them again.
    for (const { id } of items) settled.delete(id);
    const doubles = addStaged(items);
    const messages: string[] = [];
    if (doubles) messages.push(doubles === 1 ? '该文件已在导入列表中' : `这些文件已在导入列表中（${doubles} 个）`);
    if (rejected.length) messages.push(`已跳过 ${rejected.length} 个无法读取的文件`);
    messages.forEach((message, index) => setTimeout(toast, index * TOAST_MS, message));
  } catch (error) {
    toast((error as Error).message || '选择文件失败');
  }
}

function remove(file: DraftFile): void {
  draft.files = draft.files.filter((one) => one !== file);
  discard([file.source]);
  if (draft.files.length || draft.refused.length) draw();
  else closePreflightSheet();
}

function confirm(): void {
  const { files, wantsSummary } = draft;
  if (!isChecked(files)) return;
  // From here on the files belong to their tasks: closing the sheet must not discard them.
  draft = nothing();
  closePreflightSheet();
  const tasks = files.map((file) => {
    const task = addTask({ ...taskOf(file), dur: Math.round(file.duration ?? 0), generateSummary: wantsSummary });
    if (!isStaged(file.source)) holdFile(task, file.source);
    return task;
  });
  toast(tasks.length === 1 ? '已开始导入 · 正在转写' : `已开始导入 · ${tasks.length} 个文件`);
  App._switchTo('rec');
  const native = tasks.filter((task) => task.native);
  if (native.length) void startInShell(native, wantsSummary);
  void sendQueued();
}

function taskOf({ name, size, source }: DraftFile): ImportTask {
  if (isStaged(source)) return { ...newNativeTask({ ...source, name, size }), sourceKind: 'file' };
  const tid = `imp_${newKey()}`;
  return { ...newNativeTask({ id: tid, name, size, mime: source.type }), nativeId: '', native: false, fmt: extensionOf(name), clientRef: newKey(), sourceKind: 'file' };
}

function draw(): void {
  drawPreflightSheet(draft, {
    remove,
    confirm,
    toggleSummary() {
      draft.wantsSummary = !draft.wantsSummary;
      draw();
    },
    closed() {
      discard(draft.files.map(({ source }) => source));
      draft = nothing();
    },
  });
}
