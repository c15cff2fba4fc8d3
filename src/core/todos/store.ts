import { API, listOf, read, send, userSignal, whenUserLeaves } from '../../net';
import { perUser } from '../../net/per-user';
import { keepFromRenewal } from '../../net/unrepeatable';
import { emit, on } from '../events';
import { recordings, type Recording } from '../records';
import { inTurn } from '../records/in-turn';
import { toast } from '../ui/toast';
import { unanswered } from '../service-data/unanswered';
import { asNamedNow, nameOf, placeIn, type KnownTodo } from './place';
import { bucketOf, isOpen, type Todo, type TodoChange, type TodoCounts } from './todo';

// The user's todos, once for the whole app: a change made on one screen shows on all of them. The service owns them.

declare module '../events' {
  interface AppEvents {
    /** There are other todos, or one of them has changed. */
    'todos-changed': void;
  }
}

interface Change {
  /** What the user has set, with what follows from it. */
  fields: TodoChange & Pick<Todo, 'bucket'>;
  /** The moment at which the service had accepted it; undefined while it is on its way. */
  accepted?: number;
}

/** What the user has changed since the todos were last read. */
const changes = new Map<string, Change[]>();
/** Counts reads and accepted changes, to tell what a read can't know yet. */
let moment = 0;
/** The newest reads that the service has answered, and that have failed. */
let shown = 0;
let failed = 0;
let rereading = 0;
/** Changes of one todo go out one after the other, so that the last wish is the one that stays. */
const sending = new Map<string, Promise<unknown>>();
keepFromRenewal(() => sending.size > 0);

/** What the user wants. It outlives the page, which a phone may kill before the service has heard of it. */
interface Wish {
  todo: KnownTodo;
  fields: TodoChange;
  /** The same may be wished again while the first wish is on its way. */
  at: number;
}

const WISH = 'todo';

/** As the service has told them, or as the device had kept some of them. */
interface Told {
  all?: Todo[];
  counts?: TodoCounts;
}

let told: Told = {};

const LIMIT_MS = 15_000;
/** Someone who ticks several todos in a row isn't interrupted by a list that moves. */
const QUIET_MS = 1000;

export const todos = {
  /**
   * All that belong to no deleted recording, where the user's changes have put them; undefined before the first read.
   * One that was ticked stays in its place until the next one: what it is now, `now` tells.
   */
  list: undefined as Todo[] | undefined,
  /** Empty until the service has told. */
  counts: {} as TodoCounts,

  /** Whether these are all that there are, not the few that the device had kept. */
  get areWhole(): boolean {
    return told.counts !== undefined;
  },

  /** The last try to read them has failed. */
  get hasFailed(): boolean {
    return failed > shown;
  },

  /** A todo with what the user has just changed; the todo itself when that is nothing. */
  now: <Known extends { id: string }>(todo: Known): Known & TodoChange => changed(todo, changes.get(todo.id)),

  find: (id: string): Todo | undefined => {
    const found = todos.list?.find((todo) => todo.id === id);
    return found && todos.now(found);
  },

  /** Reads all todos. Rejects, and keeps what is there, when that fails. */
  async load(): Promise<void> {
    const began = ++moment;
    const data = await read<{ todos?: Todo[]; counts?: TodoCounts }>(API.wsTodos, { anew: true, timeoutMs: LIMIT_MS }).catch((error) => {
      failed = Math.max(failed, began);
      emit('todos-changed');
      throw error;
    });
    if (began < shown) return;
    shown = began;
    for (const [id, made] of changes) {
      const unknown = made.filter(({ accepted = Infinity }) => accepted > began);
      if (unknown.length) changes.set(id, unknown);
      else changes.delete(id);
    }
    told = { all: todosOf(data.todos), counts: data.counts ?? {} };
    place();
    carryOutLeft();
  },

  /** Shows todos kept from an earlier day until the service has answered. */
  showCached(all: Todo[]): void {
    if (told.all) return;
    told = { all };
    place();
  },

  /**
   * Changes one field of a todo: at once on screen, taken back when the service doesn't accept it. Rejects then.
   * `readTodos` reads the todos anew from where this one was seen.
   */
  change: (todo: KnownTodo, fields: TodoChange, readTodos?: () => Promise<KnownTodo[]>): Promise<void> =>
    carryOut({ todo, fields, at: Date.now() }, readTodos),
};

const readAll = async () => todosOf((await read<{ todos?: Todo[] }>(API.wsTodos, { timeoutMs: LIMIT_MS })).todos);

const todosOf = (all?: Todo[]) => listOf(all).filter(({ id }) => id);

async function carryOut(wish: Wish, readTodos: () => Promise<KnownTodo[]> = readAll): Promise<void> {
  const { todo, fields } = wish;
  const { id, record_id } = todo;
  const key = unanswered.tell(WISH, JSON.stringify(wish));
  const change: Change = { fields: fields.due === undefined ? fields : { ...fields, bucket: bucketOf(fields.due) } };
  changes.set(id, [...(changes.get(id) ?? []), change]);
  place();
  const takeBack = () => {
    changes.set(id, (changes.get(id) ?? []).filter((other) => other !== change));
    place();
  };
  const [field, value] = Object.entries(fields)[0] as [keyof TodoChange, string];
  const signal = userSignal();
  const turn = (sending.get(id) ?? Promise.resolve())
    .catch(() => undefined)
    .then(async () => {
      signal.throwIfAborted();
      const now = await asNamedNow(todo, readTodos);
      // Another one stands in its place.
      if (now.id !== id) takeBack();
      const tell = () => send('POST', API.wsTodo(now.id, field, record_id), { [field]: value, record_id }, { key });
      await (record_id ? inTurn(record_id, tell, false) : tell());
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
    if (!signal.aborted) unanswered.forget(WISH, JSON.stringify(wish));
    if (sending.get(id) === turn) sending.delete(id);
    rereadSoon();
  }
}

/** What an earlier page didn't live to see done. */
const leftOver = perUser(() => unanswered.of(WISH).map(({ wish }) => JSON.parse(wish) as Wish));

function carryOutLeft(): void {
  for (const wish of leftOver().splice(0)) void carryOut(wish).catch(() => toast(`「${nameOf(wish.todo)}」操作失败，请重试`));
}

const changed = <Known extends object>(todo: Known, made: Change[] = []) =>
  (made.length ? Object.assign({}, todo, ...made.map(({ fields }) => fields)) : todo) as Known & TodoChange;

/** Puts every todo where it belongs by now, and tells of it. */
function place(): void {
  const counts = { ...told.counts };
  const count = (todo: Todo, by: number) => {
    const bucket = isOpen(todo) && todo.bucket;
    // The service leaves out a figure that is 0.
    if (bucket && told.counts && (by > 0 || counts[bucket])) counts[bucket] = (counts[bucket] ?? 0) + by;
  };
  const list = told.all?.flatMap((todo) => {
    const isGone = recordings.isHidden(todo.record_id);
    const made = changes.get(todo.id);
    if (isGone || made) count(todo, -1);
    if (isGone) return [];
    if (made) count(changed(todo, made), 1);
    return changed(todo, made?.filter(({ fields }) => fields.status !== 'done'));
  });
  Object.assign(todos, { list, counts });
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
  place();
  rereadSoon();
});
on('record-kept', place);

whenUserLeaves(() => {
  clearTimeout(rereading);
  changes.clear();
  told = {};
  shown = ++moment + 1;
  place();
});
