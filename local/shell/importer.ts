/*
 * Takes audio files or a card recording, puts a copy of the sound into the cache storage and a
 * task into `localStorage`, then uploads the sound and asks the service for the record until it is
 * processed. The list in `tasks` is the working state, and `save` writes it back after changes.
 * Picked files wait as staged until `startImportTasks` hands them to `run`, while a card recording
 * is run at once. When the module loads, started tasks that are neither done nor failed go through
 * `run` again from the beginning.
 */
import { API_PREFIX } from '../api-prefix';
import type { InjectedBridge, NativeImportItem } from '../../src/shell/types';
import { send } from './client';

// Imitates the shell's background import of audio files. The tasks and the copies of the files are stored, and outlive the
// page.

const LIST = 'local-shell-imports';
const copies = () => caches.open(LIST);

interface Task extends NativeImportItem {
  /**
   * Missing until the task is started. Without it, a task is not continued after a reload and
   * cannot be retried.
   */
  upload?: { apiBase: string; token: string; language: string; generateSummary: boolean };
  seconds?: number;
}

export type ImportOrder = [apiBase: string, token: string, language: string, generateSummary: boolean];

let tasks = JSON.parse(localStorage.getItem(LIST) ?? '[]') as Task[];

function save(): void {
  localStorage.setItem(LIST, JSON.stringify(tasks));
}

/**
 * Changes the object in place, so `run` and the list see the same task. A task that was cancelled
 * meanwhile is no longer in the list, and its changes are not stored.
 */
function change(task: Task, fields: Partial<Task>): void {
  Object.assign(task, fields);
  save();
}

function choose(): Promise<File[]> {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', multiple: true });
  return new Promise((resolve) => {
    input.onchange = () => resolve([...(input.files ?? [])]);
    // Without this, a closed dialog would leave `pickImportFiles` waiting forever.
    input.oncancel = () => resolve([]);
    input.click();
  });
}

async function stage(file: File): Promise<Task> {
  const { name, size, type: mime, lastModified: createdAt } = file;
  const id = crypto.randomUUID();
  const task: Task = { id, name, size, mime, createdAt, state: 'staged', sourceKind: 'file', retryable: true };
  // The copy comes before the list entry, so a failure to store it leaves no task without sound.
  await (await copies()).put(`/${task.id}`, new Response(file));
  tasks.push(task);
  save();
  return task;
}

/** Imports a recording from the card, and returns the import's id. */
export async function importFromCard(name: string, sound: Blob, seconds: number, order: ImportOrder): Promise<string> {
  const [apiBase, token, language, generateSummary] = order;
  const id = `card-${name}`;
  await (await copies()).put(`/${id}`, new Response(sound));
  const task: Task = {
    id, name, seconds, size: sound.size, mime: sound.type, createdAt: Date.now(), state: 'queued', sourceKind: 'pen', retryable: true,
    upload: { apiBase, token, language, generateSummary },
  };
  // The id comes from the name: importing the same card recording again replaces its task and its
  // copy.
  tasks = [...tasks.filter((other) => other.id !== id), task];
  save();
  void run(task);
  return id;
}

async function run(task: Task): Promise<void> {
  const { apiBase, token, language, generateSummary } = task.upload!;
  const headers = { Authorization: `Bearer ${token}` };
  const ask = async (path: string, init: RequestInit = {}) =>
    (await send(`${apiBase}${API_PREFIX}${path}`, { ...init, headers })).json();
  // Fixed steps, not measured progress: 30 during the upload, 100 once the service has the record.
  // The message of an earlier attempt is cleared.
  change(task, { state: 'uploading', progress: 30, errorMessage: '' });
  try {
    const form = new FormData();
    form.append('audio', await (await (await copies()).match(`/${task.id}`))!.blob(), task.name);
    const fields = {
      title: task.sourceKind === 'pen' ? '卡片录音' : task.name,
      source_app: 'import',
      client_ref: task.id,
      language,
      generate_summary: String(generateSummary),
    };
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    if (task.sourceKind === 'pen') {
      form.append('duration_sec', String(task.seconds));
      form.append('metadata', JSON.stringify({ import_source_kind: 'pen', import_id: task.id }));
    }
    const reply = await ask('records', { method: 'POST', body: form });
    if (reply.error) throw new Error(reply.error.message);
    change(task, { state: 'transcribing', progress: 100, recordId: reply.data.id });
    for (let record = reply.data; record.metadata?.asr_pending || record.enrichment_status === 'processing'; ) {
      await new Promise((resolve) => setTimeout(resolve, 500));
      record = (await ask(`records/${task.recordId}`)).data;
    }
    change(task, { state: 'done' });
  } catch (error) {
    // The stored state stays as it was, such as 'uploading', so the next page continues the task.
    if (ended) return;
    change(task, { state: 'failed', errorCategory: 'upload_failed', errorMessage: (error as Error).message });
  }
}

/** A request that is cut by the end of the page doesn't count as a failure. */
let ended = false;
addEventListener('pagehide', () => (ended = true));

const find = (id: string) => tasks.find((task) => task.id === id);

export const importer: InjectedBridge = {
  pickImportFiles: async () => ({ items: await Promise.all((await choose()).map(stage)), rejected: [] }),
  // A clone, so that the caller can't change the tasks.
  listImportTasks: async () => ({ items: structuredClone(tasks) }),
  async startImportTasks(ids, apiBase, token, language, generateSummary) {
    for (const task of tasks.filter(({ id }) => ids.includes(id))) {
      change(task, { state: 'queued', upload: { apiBase, token, language, generateSummary } });
      // Not awaited: the uploads run side by side, and the caller gets its answer before they end.
      void run(task);
    }
  },
  async cancelImportTask(id) {
    tasks = tasks.filter((task) => task.id !== id);
    save();
    await (await copies()).delete(`/${id}`);
  },
  async retryImportTask(id, token) {
    const task = find(id);
    if (!task?.upload) throw new Error('没有这个任务');
    // Stored by the first `change` in `run`.
    task.upload.token = token;
    void run(task);
  },
};

// Continues the tasks that the end of the last page has interrupted.
for (const task of tasks) if (task.upload && !['done', 'failed'].includes(task.state)) void run(task);
