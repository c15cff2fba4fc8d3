import { injected } from '../shell';

/** Whether the shell has a store of its own for chosen files. */
export function canShellImport(): boolean {
  const shell = injected();
  return Boolean(shell?.pickImportFiles && shell.startImportTasks && shell.listImportTasks);
}
