import { holdUnsent } from '../net';
import { dropFile, keepFile, readFile } from './stored-files';
import type { ImportTask } from './task';

// The files of imports until their upload: the chosen file, and the page's copy on disk.

interface HeldFile {
  file: File;
  /** Called once the copy is on disk, or the file isn't needed any more. */
  allowReload: () => void;
}

const chosen = new Map<string, HeldFile>();

/** Keeps the file of a new task, and copies it to disk, where it outlives the page. */
export function holdFile(task: ImportTask, file: File): void {
  const allowReload = holdUnsent('import that only this page has');
  chosen.set(task.tid, { file, allowReload });
  void keepFile(task, file).then((isKept) => isKept && allowReload());
}

/** True for a file chosen in this page, rather than restored from disk. */
export const isChosenHere = ({ tid }: ImportTask) => chosen.has(tid);

/** The copy goes first: the chosen file may have been changed or deleted since. */
export const fileOf = async ({ tid }: ImportTask) => (await readFile(tid)) ?? chosen.get(tid)?.file;

/** Drops the reference to the chosen file. */
export function releaseFile({ tid }: ImportTask): void {
  chosen.get(tid)?.allowReload();
  chosen.delete(tid);
}

/** Drops the reference and deletes the copy. */
export async function forgetFile(task: ImportTask): Promise<void> {
  releaseFile(task);
  await dropFile(task.tid);
}
