import { $, fetchAhead, on, opener, openRecord, publish, withLoaderBar } from '../core';
import { holdReload } from '../net';
import { canShellImport } from './can-shell-import';
import { viewOf, type ImportTaskView } from './task';
import { importTasks, ownerlessTasks } from './task-list';
import { installFollowing } from './task-progress';
import './entry.css';

export type { ImportTaskView };
export type ImportAction = 'retry' | 'reselect' | 'remove' | 'cancel' | 'open';

const pickInShell = opener(async () => {
  const { pickInShell } = await import('./preflight');
  return () => void pickInShell().finally(holdReload('file choice'));
});

const shownTasks = () => [...importTasks(), ...ownerlessTasks()];

/** Audio files that are being imported as recordings, by the page or by the shell. */
export const imports = {
  tasks: (): ImportTaskView[] => shownTasks().map(viewOf),

  /** Opens the file picker. Uploads begin after the user's confirmation. */
  pick(_source?: string): void {
    if (canShellImport()) pickInShell();
    // Synchronous, for browsers open the picker only during a user gesture.
    else chooseFiles();
  },

  /** Checks files and shows them for confirmation. */
  async handleFiles(files: Iterable<File>): Promise<void> {
    const chosen = [...files];
    if (!chosen.length) return;
    const code = withLoaderBar('正在打开', import('./preflight'));
    await code.then(({ addFiles }) => addFiles(chosen)).finally(holdReload('chosen files'));
  },

  async act(tid: string, action: ImportAction): Promise<void> {
    const task = shownTasks().find((one) => one.tid === tid);
    if (!task) return;
    if (action === 'open') return void (await openRecord(task.recId ?? undefined));
    // Before any `await`: the picker needs the user gesture.
    if (action === 'reselect') imports.pick();
    const { remove, retryImport } = await import('./remove-or-retry');
    return action === 'retry' ? retryImport(task) : remove(task);
  },

  /** Removes the imports of a deleted record, so that the same file can be imported again. */
  async forgetByRecord(recId: string): Promise<void> {
    const tasks = importTasks().filter((task) => recId && task.recId === recId);
    const code = tasks.length > 0 && (await fetchAhead(() => import('./remove-or-retry')));
    if (code) await Promise.all(tasks.map(code.remove));
  },
};

const fileInput = () => $<HTMLInputElement>('#kx-import-audio-input')!;

function chooseFiles(): void {
  const input = fileInput();
  // Else choosing the same file again would fire no event.
  input.value = '';
  input.click();
}

declare global {
  interface Window {
    __kxImport: typeof imports;
  }
}

/** Has to run before the pending queue starts, whose first events may be about imports. */
export function installImports(): void {
  installFollowing();
  on('record-hidden', ({ id }) => imports.forgetByRecord(id));
  fileInput().addEventListener('change', () => void imports.handleFiles(fileInput().files ?? []));
  $('#kx-import-audio-btn')!.addEventListener('click', () => imports.pick('home'));
  publish({ __kxImport: { ...imports } });
}
