import type { Recording, RecordTodo } from '../../src/core/records/recording';
import { bucketOf, type Todo } from '../../src/core/todos/todo';
import type { Account } from './store';

// Todos live in their recordings; the workspace gathers them.

type KeptTodo = RecordTodo & Pick<Todo, 'reminder'>;

/** Old recordings have gaps in their lists. */
const kept = (todo: RecordTodo | string | null): KeptTodo => (typeof todo === 'string' ? { title: todo } : (todo ?? {}));

export function gatherTodos(account: Account, today = new Date()): Todo[] {
  return account.records.flatMap(({ final }) =>
    (Array.isArray(final.todos) ? final.todos : []).map((entry, index): Todo => {
      const { tid, title, task, ...todo } = kept(entry);
      const said = (Array.isArray(final.segments) ? final.segments : []).find((segment) => segment?.text === title)?.start_sec;
      return {
        owner: '',
        ...todo,
        id: tid || `${final.id}:${index}`,
        title: title ?? task,
        status: final.metadata?.todo_status?.[index] ?? 'open',
        bucket: bucketOf(todo.due, today),
        ...(said !== undefined && { at: said * 1000 }),
        record_id: final.id,
        record_title: final.title,
        created_at: String(final.created_at ?? ''),
      };
    }),
  );
}

/** False when there is no such todo. */
export function changeTodo({ records }: Account, id: string, field: 'status' | 'due' | 'owner' | 'reminder', value: string): boolean {
  const place = (record: Recording) => (record.todos ?? []).findIndex((todo, index) => (kept(todo).tid || `${record.id}:${index}`) === id);
  const record = records.find(({ final }) => place(final) >= 0)?.final;
  if (!record?.todos) return false;
  const index = place(record);
  if (field === 'status') {
    const status = value as NonNullable<Todo['status']>;
    record.metadata = { ...record.metadata, todo_status: { ...record.metadata?.todo_status, [index]: status } };
  } else {
    record.todos[index] = { ...kept(record.todos[index]!), [field]: value };
  }
  return true;
}
