import { countOf, recordings, type Recording, type RecordTodo } from '../../core';
import { idInRecord, todos, type Todo } from '../../core/todos';

// All todos from the service. If it can't be reached, the todos of the loaded recordings.

export const todosIn = ({ metadata, todos: own }: Recording): RecordTodo[] =>
  countOf(metadata?.todos) ? metadata!.todos! : (own ?? []);

export function allTodos(): Todo[] {
  return todos.list ?? recordings.all().flatMap((record) => todosIn(record).map((todo, index) => described(record, todo, index)));
}

function described(record: Recording, todo: RecordTodo, index: number): Todo {
  return {
    id: idInRecord(record, todo, index),
    title: todo.title,
    risk_level: todo.risk_level,
    record_id: record.id,
    record_title: record.title || '未命名',
    created_at: String(record.created_at ?? ''),
  };
}

export const todoCount = () => todos.counts.all ?? allTodos().length;

/** Reports new todos with `todos-changed`. After a failure, the local ones stay. */
export function refreshTodos(): void {
  void todos.load().catch(() => undefined);
}
