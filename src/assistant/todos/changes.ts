import { toast } from '../../core';
import { todos, type Todo, type TodoChange } from '../../core/todos';
import { undoToast } from './undo-toast';

export const FAILED = '操作失败，请重试';

/** Changes a todo and says how it went. The list may have moved on since the todo was seen. */
export async function changeTodo(todo: Todo, fields: TodoChange, done: string, failed = FAILED): Promise<void> {
  try {
    await todos.change(todo, fields);
    toast(done);
  } catch {
    toast(failed);
  }
}

export async function tickTodo(todo: Todo): Promise<void> {
  const set = (status: 'open' | 'done') => todos.change(todo, { status });
  try {
    await set('done');
    undoToast('已完成', () => void set('open').catch(() => toast(FAILED)));
  } catch {
    toast(FAILED);
  }
}
