import { API, listOf, read, send, whenUserLeaves, withoutNulls } from '../../net';
import { emit, on } from '../events';
import { recordings, type Recording } from '../records';
import { asNamedNow, placeIn, type KnownTodo } from './place';
import type { Todo, TodoChange, TodoCounts } from './todo';

// The user's todos, once for the whole app: a change made on one screen shows on all of them. The service owns them.

declare module '../events' {
  interface AppEvents {
    /** There are other todos, or one of them has changed. */
    'todos-changed': void;
  }
}

interface Change {
  fields: TodoChange;
  /** The moment at which the service had accepted it; undefined while it is on its way. */
  accepted?: number;
}

/** What the user has changed since the todos were last read. */
const changes = new Map<string, Change[]>();
/** Counts reads and accepted changes, to tell what a read can't know yet. */
let moment = 0;
let shown = 0;
let rereading = 0;
/** Changes of one todo go out one after the other, so that the last wish is the one that stays. */
const sending = new Map<string, Promise<unknown>>();

const LIMIT_MS = 15_000;
/** Someone who ticks several todos in a row isn't interrupted by a list that moves. */
const QUIET_MS = 1000;

export const todos = {
  /** As last read; undefined before that. A change that the service hasn't counted yet is in `now`. */
  list: undefined as Todo[] | undefined,
  counts: {} as TodoCounts,

  /** A todo with what the user has just changed; the todo itself when that is nothing. */
  now<Known extends { id: string }>(todo: Known): Known & TodoChange {
    const made = changes.get(todo.id);
    return made ? (Object.assign({}, todo, ...made.map(({ fields }) => fields)) as Known & TodoChange) : todo;
  },

  find: (id: string): Todo | undefined => {
    const found = todos.list?.find((todo) => todo.id === id);
    return found && todos.now(found);
  },

  /** Reads all todos. Rejects, and keeps what is there, when that fails. */
  async load(): Promise<void> {
    const began = ++moment;
    const data = await read<{ todos?: Todo[]; counts?: TodoCounts }>(API.wsTodos, { anew: true, timeoutMs: LIMIT_MS });
    if (began < shown) return;
    shown = began;
    for (const [id, made] of changes) {
      const unknown = made.filter(({ accepted = Infinity }) => accepted > began);
      if (unknown.length) changes.set(id, unknown);
      else changes.delete(id);
    }
    show(listOf(data.todos).filter(({ id }) => id), data.counts);
  },

  /** Shows todos kept from an earlier day until the service has answered. */
  showCached(list: Todo[]): void {
    if (!todos.list) show(list);
  },

  /**
   * Changes one field of a todo: at once on screen, taken back when the service doesn't accept it. Rejects then.
   * `readTodos` reads the todos anew from where this one was seen.
   */
  async change(todo: KnownTodo, fields: TodoChange, readTodos: () => Promise<KnownTodo[]> = readAll): Promise<void> {
    const { id, record_id } = todo;
    const change: Change = { fields };
    changes.set(id, [...(changes.get(id) ?? []), change]);
    emit('todos-changed');
    const takeBack = () => {
      changes.set(id, (changes.get(id) ?? []).filter((other) => other !== change));
      emit('todos-changed');
    };
    const [field, value] = Object.entries(fields)[0] as [keyof TodoChange, string];
    const turn = (sending.get(id) ?? Promise.resolve())
      .catch(() => undefined)
      .then(async () => {
        const now = await asNamedNow(todo, readTodos);
        // Another one stands in its place.
        if (now.id !== id) takeBack();
        await send('POST', API.wsTodo(now.id, field, record_id), { [field]: value, record_id });
        return now;
      });
    sending.set(id, turn);
    try {
      const now = await turn;
      change.accepted = ++moment;
      if (record_id) recordings.amend(record_id, (record) => amended(record, now, fields));
    } catch (error) {
      takeBack();
      throw error;
    } finally {
      if (sending.get(id) === turn) sending.delete(id);
      rereadSoon();
    }
  },
};

const readAll = async () => listOf((await read<{ todos?: Todo[] }>(API.wsTodos, { timeoutMs: LIMIT_MS })).todos);

function show(all: Todo[], counts?: TodoCounts | null): void {
  // What belongs to a deleted recording goes with it.
  const list = all.filter(({ record_id }) => !recordings.isHidden(record_id));
  Object.assign(todos, { list, counts: withoutNulls(counts ?? {}) });
  emit('todos-changed');
}

/** The service sorts and counts anew, and knows what became of a change whose answer was lost. */
function rereadSoon(): void {
  clearTimeout(rereading);
  if (sending.size === 0) rereading = window.setTimeout(() => void todos.load().catch(() => undefined), QUIET_MS);
}

function amended(record: Recording, todo: KnownTodo, { status, ...fields }: TodoChange): Partial<Recording> {
  const index = placeIn(record, todo);
  if (index < 0) return {};
  if (status) return { metadata: { ...record.metadata, todo_status: { ...record.metadata?.todo_status, [index]: status } } };
  return { todos: record.todos!.map((other, place) => (place === index ? { ...(typeof other === 'string' ? { title: other } : other), ...fields } : other)) };
}

on('record-deleted', () => {
  if (!todos.list) return;
  show(todos.list, todos.counts);
  rereadSoon();
});

whenUserLeaves(() => {
  clearTimeout(rereading);
  changes.clear();
  shown = ++moment + 1;
  Object.assign(todos, { list: undefined, counts: {} });
  emit('todos-changed');
});
