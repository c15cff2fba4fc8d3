/*
 * Merges further operations into the global window.__kxImport, so that scripts which can't import
 * the modules can read the tasks, act on them and start a sync.
 */
import { imports, type ImportAction } from './entry';
import { canShellImport } from './can-shell-import';
import { refuseFile } from './checks';
import { addStaged } from './preflight';
import { sync } from './shell-importer';
import { humanImportError, normalizeRecordId } from './shell-reports';
import { projectUserState } from './task';
import { importTasks } from './task-list';

/** Adds operations for scripts outside the bundle. */
export function publishMore(): void {
  Object.assign(window.__kxImport, {
    version: 'M4-2026-07-28-four-state',
    tasks: () => importTasks().map((task) => ({ ...task, userState: projectUserState(task) })),
    /** True when the task exists. */
    act(tid: string, action: ImportAction): boolean {
      void imports.act(tid, action);
      // Tells whether the task is listed right after the call, not whether the action succeeded,
      // for its promise isn't awaited.
      return importTasks().some((task) => task.tid === tid);
    },
    _projectUserState: projectUserState,
    _humanError: humanImportError,
    _normalizeRecordId: normalizeRecordId,
    _validate: refuseFile,
    // A failed sync resolves to undefined, too.
    _syncNative: async () => (canShellImport() ? sync(addStaged).catch(() => undefined) : undefined),
  });
}
