import { injected } from '../shell';

/** True when the shell can store and upload chosen files. */
export function canShellImport(): boolean {
  const shell = injected();
  return Boolean(shell?.pickImportFiles && shell.startImportTasks && shell.listImportTasks);
}
