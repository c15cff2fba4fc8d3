import type { Recording, RecordTodo } from '../../src/core/records/recording';
import { bucketOf, type Todo } from '../../src/core/todos/todo';
import type { Account } from './store';

// Todos are stored in their recordings. The workspace collects them.

type StoredTodo = RecordTodo & Pick<Todo, 'reminder'>;

/** Lists of old recordings may contain plain texts or null. */
const normalized = (todo: RecordTodo | string | null): StoredTodo => (typeof todo === 'string' ? { title: todo } : (todo ?? { title: '' }));

export function gatherTodos(account: Account, today = new Date()): Todo[] {
  return account.records.flatMap(({ final }) =>
    (Array.isArray(final.todos) ? final.todos : []).map((entry, index): Todo => {
      const { tid, title, ...todo } = normalized(entry);
      const segments = Array.isArray(final.segments) ? final.segments : [];
      const second = segments.find((segment) => segment?.text === title)?.start_sec;
      return {
        owner: '',
        ...todo,
        id: tid || `${final.id}:${index}`,
        title,
        status: final.metadata?.todo_status?.[index] ?? 'open',
        bucket: bucketOf(todo.due, today),
        ...(second !== undefined && { at: second * 1000 }),
        record_id: final.id,
        record_title: final.title,
        created_at: String(final.created_at ?? ''),
      };
    }),
  );
}

type TodoField = 'status' | 'due' | 'owner' | 'reminder';

/** False for an unknown todo. */
export function changeTodo({ records }: Account, id: string, field: TodoField, value: string): boolean {
  const place = (record: Recording) =>
    (record.todos ?? []).findIndex((todo, index) => (normalized(todo).tid || `${record.id}:${index}`) === id);
  const record = records.find(({ final }) => place(final) >= 0)?.final;
  if (!record?.todos) return false;
  const index = place(record);
  if (field === 'status') {
    const status = value as NonNullable<Todo['status']>;
    record.metadata = { ...record.metadata, todo_status: { ...record.metadata?.todo_status, [index]: status } };
  } else {
    // Normalizing first turns a plain text into an object that can hold the field.
    record.todos[index] = { ...normalized(record.todos[index]!), [field]: value };
  }
  return true;
}
