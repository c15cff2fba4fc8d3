import type { Recording, RecordTodo } from '../records';
import type { Todo } from './todo';

// A todo without an id of its own is identified by its index in its recording. New minutes may have another todo at that
// index.

export type KnownTodo = Pick<Todo, 'id' | 'record_id' | 'title' | 'content'>;

export const todoName = ({ title, content }: Pick<Todo, 'title' | 'content'>) => title || content || '待办';

/**
 * Tells todos apart in lists, also when new minutes have another one at the same index. Controls that became another todo's would
 * keep the focus, and a key press would tick that one.
 */
export const todoKey = (todo: Pick<Todo, 'id' | 'title' | 'content'>) => `${todo.id} ${todoName(todo)}`;

export const idInRecord = ({ id }: Recording, todo: RecordTodo, index: number) => todo.tid || `${id}:${index}`;

const isNumbered = ({ id, record_id }: KnownTodo) => Boolean(record_id) && id.startsWith(`${record_id}:`);

/** The index of a todo in a recording; -1 when the recording has other minutes than the todo was listed from. */
export const indexIn = (record: Recording, todo: KnownTodo) =>
  (record.todos ?? []).findIndex((other, index) =>
    idInRecord(record, other, index) === todo.id && (!isNumbered(todo) || other.title === todoName(todo)));

/** The todo with its current id. Rejects when the service no longer has the todo. */
export async function withCurrentId(todo: KnownTodo, readTodos: () => Promise<KnownTodo[]>): Promise<KnownTodo> {
  if (!isNumbered(todo)) return todo;
  const same = (await readTodos()).filter((other) => other.record_id === todo.record_id && todoName(other) === todoName(todo));
  const now = same.find(({ id }) => id === todo.id) ?? same[0];
  if (!now) throw new Error('the todo is gone');
  return now;
}
