import { toast } from '../../core';
import { todos, type Todo, type TodoChange } from '../../core/todos';
import { undoToast } from './undo-toast';

export const FAILED = '操作失败，请重试';

/** Changes a todo and says how it went. The todo's place is remembered: the list may have moved on. */
export async function changeTodo(todo: Pick<Todo, 'id' | 'record_id'>, fields: TodoChange, done: string, failed = FAILED): Promise<void> {
  try {
    await todos.change(todo, fields);
    toast(done);
  } catch {
    toast(failed);
  }
}

export async function tickTodo({ id, record_id }: Todo): Promise<void> {
  const set = (status: 'open' | 'done') => todos.change({ id, record_id }, { status });
  try {
    await set('done');
    undoToast('已完成', () => void set('open').catch(() => toast(FAILED)));
  } catch {
    toast(FAILED);
  }
}
