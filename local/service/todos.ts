import type { Recording, RecordTodo } from '../../src/core/records/recording';
import type { Todo } from '../../src/core/todos/todo';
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

function bucketOf(due: string | undefined, today: Date): Todo['bucket'] {
  const date = new Date(`${due}T00:00`);
  if (Number.isNaN(date.getTime())) return 'undated';
  const midnight = new Date(today.getFullYear(), today.getMonth(), today.getDate());
  const days = Math.round((date.getTime() - midnight.getTime()) / 86_400_000);
  if (days < 0) return 'overdue';
  if (days === 0) return 'today';
  return days <= (7 - today.getDay()) % 7 ? 'week' : 'later';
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
