import { injected } from '../shell';

/** True when the shell can store and upload chosen files. */
export const canShellImport = (): boolean =>
  injected.has('pickImportFiles') && injected.has('startImportTasks') && injected.has('listImportTasks');
