import type { Recording, RecordTodo } from '../records';
import type { Todo } from './todo';

// The service names a todo without an id of its own after its place in its recording. Minutes that are made anew put
// others there.

export type KnownTodo = Pick<Todo, 'id' | 'record_id' | 'title' | 'content'>;

/** What a todo is called, wherever it is listed. */
export const nameOf = ({ title, content }: Pick<Todo, 'title' | 'content'>) => title || content || '待办';

export const nameInRecord = (todo: RecordTodo | string) => (typeof todo === 'string' ? todo : todo.title ?? todo.task ?? '');

export const idInRecord = ({ id }: Recording, todo: RecordTodo | string, index: number) =>
  (typeof todo === 'string' ? undefined : todo.tid) || `${id}:${index}`;

const isNamedByPlace = ({ id, record_id }: KnownTodo) => Boolean(record_id) && id.startsWith(`${record_id}:`);

/** The todo's place in a recording that is held; -1 when these are older or newer minutes. */
export const placeIn = (record: Recording, todo: KnownTodo) =>
  (record.todos ?? []).findIndex((other, index) =>
    idInRecord(record, other, index) === todo.id && (!isNamedByPlace(todo) || nameInRecord(other) === nameOf(todo)));

/** The todo as the service names it now. Rejects when it has it no more. */
export async function asNamedNow(todo: KnownTodo, readTodos: () => Promise<KnownTodo[]>): Promise<KnownTodo> {
  if (!isNamedByPlace(todo)) return todo;
  const same = (await readTodos()).filter((other) => other.record_id === todo.record_id && nameOf(other) === nameOf(todo));
  const now = same.find(({ id }) => id === todo.id) ?? same[0];
  if (!now) throw new Error('the todo is gone');
  return now;
}
