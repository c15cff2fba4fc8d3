import { holdUnsent } from '../net';
import { dropFile, keepFile, readFile } from './stored-files';
import type { ImportTask } from './task';

// The file of each import until the service has it: as it was chosen, and the page's own copy on the disk.

interface HeldFile {
  file: File;
  /** Runs once it is on the disk, or no longer wanted. */
  allowReload: () => void;
}

const chosen = new Map<string, HeldFile>();

/** Remembers the file of a new task, also beyond the end of the page. */
export function holdFile(task: ImportTask, file: File): void {
  const allowReload = holdUnsent('import that only this page has');
  chosen.set(task.tid, { file, allowReload });
  void keepFile(task, file).then((isKept) => isKept && allowReload());
}

/** Chosen since the page was opened: nothing of it was left behind. */
export const isChosenHere = ({ tid }: ImportTask) => chosen.has(tid);

/** The chosen file may have been changed or deleted since; the copy is as it was. */
export const fileOf = async ({ tid }: ImportTask) => (await readFile(tid)) ?? chosen.get(tid)?.file;

/** The chosen file is of no use any more. */
export function letGo({ tid }: ImportTask): void {
  chosen.get(tid)?.allowReload();
  chosen.delete(tid);
}

export async function forgetFile(task: ImportTask): Promise<void> {
  letGo(task);
  await dropFile(task.tid);
}
