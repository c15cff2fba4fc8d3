import { App, emit, noteChange, toast } from '../core';
import { track } from '../core/telemetry/track';
import { whenUserLeaves } from '../net';
import type { StagedFile } from '../shell';
import { probeDuration, refuseFile, refuseLength } from './checks';
import { holdFile } from './held-files';
import { newPageTask, sendQueued } from './page-uploads';
import { closePreflightSheet, drawPreflightSheet, isChecked } from './preflight-sheet';
import { cancelInShell, newNativeTask, pickFiles, startInShell } from './shell-importer';
import { fileName } from './shell-reports';
import type { ImportTask } from './task';
import { addTask, importTasks } from './task-list';

/** A file that awaits the user's confirmation, chosen in the page or staged by the shell. */
export interface ChosenFile {
  key: string;
  name: string;
  size: number;
  /** Seconds; 0 when unknown, undefined while it is being read. */
  duration?: number;
  source: File | StagedFile;
}

export interface Refusal {
  name: string;
  why: string;
}

export interface Preflight {
  files: ChosenFile[];
  refused: Refusal[];
  wantsSummary: boolean;
}

const emptyPreflight = (): Preflight => ({ files: [], refused: [], wantsSummary: true });

let preflight = emptyPreflight();
/** Shell files that were refused or removed. The shell may list them a little longer. */
const settled = new Set<string>();

// The next user must not confirm these files. Those that the shell has staged are shown again to their owner.
whenUserLeaves(() => {
  preflight = emptyPreflight();
  closePreflightSheet();
});

/** The time between several toasts, which replace each other. */
const TOAST_MS = 2400;

const isStaged = (source: File | StagedFile): source is StagedFile => !(source instanceof File);

function chosenFileOf(source: File | StagedFile): ChosenFile {
  const { name, size } = source;
  const changedAt = isStaged(source) ? source.createdAt : source.lastModified;
  const key = `${name}:${size}:${changedAt ?? 0}`;
  return { key, name: fileName(source), size, source, ...(isStaged(source) && { duration: 0 }) };
}

/** Checks and shows files. Their lengths are read afterwards. */
export function addFiles(sources: (File | StagedFile)[]): void {
  const added: ChosenFile[] = [];
  const reasons: string[] = [];
  for (const file of sources.map(chosenFileOf)) {
    const isDouble = preflight.files.some(({ key }) => key === file.key);
    const why = refuseFile(file) ?? (isDouble ? '重复文件' : null);
    if (why) {
      refuse(file, why);
      reasons.push(why);
      continue;
    }
    preflight.files.push(file);
    added.push(file);
  }
  if (reasons.length) track('import', 'file_rejected', { count: reasons.length, reasons: reasons.slice(0, 5) });
  draw();
  for (const file of added.filter(({ duration }) => duration === undefined)) void readLength(file);
}

async function readLength(file: ChosenFile): Promise<void> {
  file.duration = await probeDuration(file.source as File);
  if (!preflight.files.includes(file)) return;
  const why = refuseLength(file.duration);
  if (why) {
    preflight.files = preflight.files.filter((one) => one !== file);
    refuse(file, why);
    track('import', 'file_rejected', { count: 1, reasons: [why] });
  }
  draw();
}

function refuse({ name, source }: ChosenFile, why: string): void {
  preflight.refused.push({ name, why });
  discard([source]);
}

/** Deletes the shell's copies, never the user's own files. */
function discard(sources: (File | StagedFile)[]): void {
  for (const { id } of sources.filter(isStaged)) {
    settled.add(id);
    cancelInShell(id, '清理暂存文件').catch((error: Error) => toast(error.message || '暂存文件清理失败'));
  }
}

/** The ids of the shell's files that are shown for confirmation or have been confirmed. */
const shownIds = () =>
  new Set([...preflight.files.map(({ source }) => isStaged(source) && source.id), ...importTasks().map(({ nativeId }) => nativeId)]);

/** Shows the shell's staged files. */
export function addStaged(items: StagedFile[]): void {
  const shown = shownIds();
  const fresh = items.filter(({ id }) => !settled.has(id) && !shown.has(id));
  if (fresh.length) addFiles(fresh);
}

export async function pickInShell(): Promise<void> {
  // The shell lists a chosen file before the choice ends: only one from before the choice is a double.
  const shown = shownIds();
  try {
    const { items, rejected } = await pickFiles();
    // The user has chosen files again that were removed before.
    for (const { id } of items) settled.delete(id);
    addStaged(items);
    const messages: string[] = [];
    const doubles = items.every(({ id }) => shown.has(id)) ? items.length : 0;
    if (doubles) messages.push(doubles === 1 ? '该文件已在导入列表中' : `这些文件已在导入列表中（${doubles} 个）`);
    if (rejected.length) messages.push(`已跳过 ${rejected.length} 个无法读取的文件`);
    messages.forEach((message, index) => setTimeout(toast, index * TOAST_MS, message));
  } catch (error) {
    toast((error as Error).message || '选择文件失败');
  }
}

function remove(file: ChosenFile): void {
  preflight.files = preflight.files.filter((one) => one !== file);
  discard([file.source]);
  // Another file's button moves under the finger.
  noteChange();
  if (preflight.files.length || preflight.refused.length) draw();
  else closePreflightSheet();
}

function confirm(): void {
  const { files, wantsSummary } = preflight;
  if (!isChecked(files)) return;
  // Closing the sheet discards the files of the preflight: from here on they belong to their tasks.
  preflight = emptyPreflight();
  closePreflightSheet();
  const tasks = files.map((file) => {
    const task = addTask({ ...taskOf(file), dur: Math.round(file.duration ?? 0), generateSummary: wantsSummary });
    if (!isStaged(file.source)) holdFile(task, file.source);
    return task;
  });
  toast(tasks.length === 1 ? '已开始导入 · 正在转写' : `已开始导入 · ${tasks.length} 个文件`);
  emit('import-begun');
  App._switchTo('rec');
  const native = tasks.filter((task) => task.native);
  if (native.length) void startInShell(native, wantsSummary);
  void sendQueued();
}

const taskOf = ({ name, size, source }: ChosenFile): ImportTask =>
  isStaged(source) ? newNativeTask({ ...source, name, size, sourceKind: 'file' }) : newPageTask(name, size);

function draw(): void {
  drawPreflightSheet(preflight, {
    remove,
    confirm,
    toggleSummary() {
      preflight.wantsSummary = !preflight.wantsSummary;
      draw();
    },
    closed() {
      discard(preflight.files.map(({ source }) => source));
      preflight = emptyPreflight();
    },
  });
}
