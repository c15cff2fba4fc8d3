import { API, identified, inForm, read, send, userSignal, whenUserLeaves, type ServiceError } from '../../net';
import { perUser } from '../../net/per-user';
import { keepFromRenewal } from '../../net/unrepeatable';
import { whileUserStays } from '../../net/user-change';
import { emit, on } from '../events';
import { recordings, type Recording } from '../records';
import { inTurn } from '../records/in-turn';
import { toast } from '../ui/toast';
import { unanswered } from '../service-data/unanswered';
import { withCurrentId, todoName, indexIn, type KnownTodo } from './todo-id';
import { bucketOf, isOpenTodo, type Todo, type TodoChange, type TodoCounts } from './todo';

// The user's todos, one copy for all screens. The service owns them.

declare module '../events' {
  interface AppEvents {
    /** The list of todos, or a todo in it, has changed. */
    'todos-changed': void;
  }
}

interface Change {
  /** The field that the user has set, and the bucket that follows from a new due day. */
  fields: TodoChange & Pick<Todo, 'bucket'>;
  /** The moment at which the service accepted the change; undefined while it is being sent. */
  accepted?: number;
}

/** Changes since the todos were last read, by todo. */
const changes = new Map<string, Change[]>();
/** Counts reads and accepted changes: a read doesn't include changes that were accepted after it began. */
let moment = 0;
/** Moments at which the newest successful read and the newest failed one began. */
let lastRead = 0;
let lastFailure = 0;
let rereading = 0;
/** Changes of one todo are sent one after the other, so that the last one prevails. */
const sending = new Map<string, Promise<unknown>>();
keepFromRenewal(() => sending.size > 0);

/** A change that the service hasn't confirmed. It is stored, for a phone may kill the page before the change arrives. */
interface Wish {
  todo: KnownTodo;
  fields: TodoChange;
  /** Tells apart equal changes that are made in quick succession. */
  at: number;
}

const WISH = 'todo';

/** The todos as the service returned them, or the few that the device has cached. Only the service's answer has counts. */
interface Loaded {
  all?: Todo[];
  counts?: TodoCounts;
}

let loaded: Loaded = {};

const LIMIT_MS = 15_000;
/** Pause after the last change before the list is read again, so that it doesn't move while several todos are ticked in a row. */
const QUIET_MS = 3000;
/** When a page is reloaded, its requests end first. Longer than it goes on after that. */
const LAST_MS = 1000;

export const todos = {
  /**
   * All todos except those of deleted recordings; undefined before the first read. A ticked todo is listed as open until the
   * next read, so that it stays in its place: `now` gives its current state.
   */
  list: undefined as Todo[] | undefined,
  /** Empty before the first read. */
  counts: {} as TodoCounts,

  /** The ids of the todos that this page has ticked, in this order: the service may list them anywhere among the done ones. */
  ticked: [] as string[],

  /** Whether the list is the service's, not the few todos that the device has cached. */
  get areWhole(): boolean {
    return loaded.counts !== undefined;
  },

  /** Whether the latest read has failed. */
  get hasFailed(): boolean {
    return lastFailure > lastRead;
  },

  /** A todo with its changes since the last read; the same object without any. */
  now: <Known extends { id: string }>(todo: Known): Known & TodoChange => withChanges(todo, changes.get(todo.id)),

  find: (id: string): Todo | undefined => {
    const found = todos.list?.find((todo) => todo.id === id);
    return found && todos.now(found);
  },

  /** Reads all todos. Rejects when that fails, and the list stays. */
  async load(): Promise<void> {
    const began = ++moment;
    const data = await read<{ todos?: Todo[]; counts?: TodoCounts }>(API.wsTodos, { anew: true, timeoutMs: LIMIT_MS }).catch((error) => {
      lastFailure = Math.max(lastFailure, began);
      emit('todos-changed');
      throw error;
    });
    if (began < lastRead) return;
    lastRead = began;
    for (const [id, made] of changes) {
      const unknown = made.filter(({ accepted = Infinity }) => accepted > began);
      if (unknown.length) changes.set(id, unknown);
      else changes.delete(id);
    }
    const { counts = {} } = data;
    loaded = { all: todosOf(data.todos), counts: inForm(counts, { numbers: Object.keys(counts) as (keyof TodoCounts)[] }) };
    publishList();
    resumeWishes();
  },

  /** Shows cached todos until the first read. */
  showCached(all?: Todo[]): void {
    if (loaded.all) return;
    loaded = { all: todosOf(all) };
    publishList();
  },

  /**
   * Changes one field of a todo: at once on screen. Rejects when the service refuses the change, which is then taken back.
   * `readTodos` reads the list that the todo was taken from again.
   */
  change(todo: KnownTodo, fields: TodoChange, readTodos?: () => Promise<KnownTodo[]>): Promise<void> {
    // Earlier changes go first, so that the last one prevails.
    resumeWishes((wish) => wish.todo.id === todo.id);
    if (fields.status === 'done') todos.ticked.push(todo.id);
    return carryOut({ todo, fields, at: Date.now() }, readTodos);
  },
};

const readAll = async () => todosOf((await read<{ todos?: Todo[] }>(API.wsTodos, { timeoutMs: LIMIT_MS })).todos);

const todosOf = (all?: Todo[]) => identified(all, { texts: ['title', 'content', 'owner', 'due', 'record_id', 'record_title'], numbers: ['at'] });

async function carryOut(wish: Wish, readTodos: () => Promise<KnownTodo[]> = readAll): Promise<void> {
  const { todo, fields } = wish;
  const { id, record_id } = todo;
  const key = unanswered.add(WISH, JSON.stringify(wish));
  // The pause begins anew after this change, which may take long.
  clearTimeout(rereading);
  const change: Change = { fields: fields.due === undefined ? fields : { ...fields, bucket: bucketOf(fields.due) } };
  changes.set(id, [...(changes.get(id) ?? []), change]);
  publishList();
  const takeBack = () => {
    changes.set(id, (changes.get(id) ?? []).filter((other) => other !== change));
    publishList();
  };
  const [field, value] = Object.entries(fields)[0] as [keyof TodoChange, string];
  const signal = userSignal();
  const turn = (sending.get(id) ?? Promise.resolve())
    .catch(() => undefined)
    .then(async () => {
      signal.throwIfAborted();
      const now = await withCurrentId(todo, readTodos);
      // The id belongs to another todo by now.
      if (now.id !== id) takeBack();
      const request = () => send('POST', API.wsTodo(now.id, field, record_id), { [field]: value, record_id }, { key });
      await (record_id ? inTurn(record_id, request, false) : request());
      return now;
    })
    .catch(async (error: ServiceError) => {
      // If the page is about to end, the change stays stored for the next one.
      if (error.status === 0 && !signal.aborted) await whileUserStays(new Promise((resolve) => setTimeout(resolve, LAST_MS)));
      throw error;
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

/** Changes that were not confirmed before the page was reloaded, in the order in which the user made them. */
const unfinishedWishes = perUser(() =>
  unanswered.of(WISH).map(({ wish }) => JSON.parse(wish) as Wish).sort((one, other) => one.at - other.at));

function resumeWishes(isDue: (wish: Wish) => boolean = () => true): void {
  const unfinished = unfinishedWishes();
  for (const wish of unfinished.filter(isDue)) {
    unfinished.splice(unfinished.indexOf(wish), 1);
    void carryOut(wish).catch(() => toast(`「${todoName(wish.todo)}」操作失败，请重试`));
  }
}

const withChanges = <Known extends object>(todo: Known, made: Change[] = []) =>
  (made.length ? Object.assign({}, todo, ...made.map(({ fields }) => fields)) : todo) as Known & TodoChange;

/** Builds the list and its counts from the last read and the changes since. */
function publishList(): void {
  const counts = { ...loaded.counts };
  const count = (todo: Todo, by: number) => {
    const bucket = isOpenTodo(todo) && todo.bucket;
    // The service omits counts that are 0.
    if (bucket && loaded.counts && (by > 0 || counts[bucket])) counts[bucket] = (counts[bucket] ?? 0) + by;
  };
  const list = loaded.all?.flatMap((todo) => {
    const isGone = recordings.isHidden(todo.record_id);
    const made = changes.get(todo.id);
    if (isGone || made) count(todo, -1);
    if (isGone) return [];
    if (made) count(withChanges(todo, made), 1);
    return withChanges(todo, made?.filter(({ fields }) => fields.status !== 'done'));
  });
  Object.assign(todos, { list, counts });
  emit('todos-changed');
}

/** The next read has the service's order and counts, and the outcome of changes whose answers were lost. */
function rereadSoon(): void {
  clearTimeout(rereading);
  if (sending.size === 0) rereading = window.setTimeout(() => void todos.load().catch(() => undefined), QUIET_MS);
}

function amended(record: Recording, todo: KnownTodo, { status, ...fields }: TodoChange): Partial<Recording> {
  const index = indexIn(record, todo);
  if (index < 0) return {};
  if (status) return { metadata: { ...record.metadata, todo_status: { ...record.metadata?.todo_status, [index]: status } } };
  return { todos: record.todos!.map((other, place) => (place === index ? { ...other, ...fields } : other)) };
}

on('record-hidden', publishList);
on('record-kept', publishList);
on('record-deleted', rereadSoon);

whenUserLeaves(() => {
  clearTimeout(rereading);
  changes.clear();
  todos.ticked = [];
  loaded = {};
  lastRead = ++moment + 1;
  publishList();
});
