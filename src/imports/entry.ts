import { $, on, openRecord, publish } from '../core';
import { holdReload } from '../net';
import { canShellImport } from './can-shell-import';
import { installFollowing } from './follow-work';
import { humanImportError, normalizeRecordId, projectUserState, viewOf, type ImportTaskView } from './task';
import { importTasks, ownerlessTasks } from './task-list';
import './entry.css';

export type { ImportTaskView };
export type ImportAction = 'retry' | 'reselect' | 'remove' | 'cancel' | 'open';

const shownTasks = () => [...importTasks(), ...ownerlessTasks()];

/** Audio files on their way to becoming recordings, in the page or in the shell. */
export const imports = {
  tasks: (): ImportTaskView[] => shownTasks().map(viewOf),

  /** Lets the user choose files; nothing is uploaded before they are confirmed. */
  pick(_source?: string): void {
    if (canShellImport()) void import('./preflight').then(({ pickInShell }) => pickInShell()).finally(holdReload('file choice'));
    // At once: a browser opens its picker only in answer to a touch.
    else chooseFiles();
  },

  /** Checks files and shows them for confirmation. */
  async handleFiles(files: Iterable<File>): Promise<void> {
    const chosen = [...files];
    if (chosen.length) await import('./preflight').then(({ addFiles }) => addFiles(chosen)).finally(holdReload('chosen files'));
  },

  async act(tid: string, action: ImportAction): Promise<void> {
    const task = shownTasks().find((one) => one.tid === tid);
    if (!task) return;
    if (action === 'open') return void (await openRecord(task.recId ?? undefined));
    // While the touch still counts for the picker.
    if (action === 'reselect') imports.pick();
    const { remove, retry } = await import('./remove-or-retry');
    return action === 'retry' ? retry(task) : remove(task);
  },

  /** Forgets what belongs to a deleted record, so that the same file can be imported again. */
  async forgetByRecord(recId: string): Promise<void> {
    const tasks = importTasks().filter((task) => recId && task.recId === recId);
    if (tasks.length) await Promise.all(tasks.map((await import('./remove-or-retry')).remove));
  },
};

const fileInput = () => $<HTMLInputElement>('#kx-import-audio-input')!;

function chooseFiles(): void {
  const input = fileInput();
  // The same file may be chosen again.
  input.value = '';
  input.click();
}

declare global {
  interface Window {
    __kxImport: typeof imports & {
      _projectUserState: typeof projectUserState;
      _humanError: typeof humanImportError;
      _normalizeRecordId: typeof normalizeRecordId;
    };
  }
}

/** Before the pending queue starts, so that no announcement about an import is missed. */
export function installImports(): void {
  installFollowing();
  on('record-deleted', ({ id }) => imports.forgetByRecord(id));
  fileInput().addEventListener('change', () => void imports.handleFiles(fileInput().files ?? []));
  $('#kx-import-audio-btn')!.addEventListener('click', () => imports.pick('home'));
  publish({ __kxImport: { ...imports, _projectUserState: projectUserState, _humanError: humanImportError, _normalizeRecordId: normalizeRecordId } });
}
