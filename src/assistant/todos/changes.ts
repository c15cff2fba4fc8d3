import { toast } from '../../core';
import { todos, type Todo, type TodoChange } from '../../core/todos';
import { failureText } from '../../detail';
import { undoToast } from './undo-toast';

export const FAILED = '操作失败，请重试';

/** Changes a todo and says how it went. The list may have moved on since the todo was seen. */
export async function changeTodo(todo: Todo, fields: TodoChange, done: string, failed = FAILED): Promise<void> {
  try {
    await todos.change(todo, fields);
  } catch {
    return toast(todo.record_id ? await failureText(todo.record_id, failed) : failed);
  }
  // It stands in no list of what is open any longer: only here can a slip of the finger be mended, also at a second try.
  const reopen = () => todos.change(todo, { status: 'open' }).catch(() => undoToast(FAILED, reopen));
  if (fields.status === 'done' || fields.status === 'snoozed') undoToast(done, reopen);
  else toast(done);
}

export const tickTodo = (todo: Todo) => changeTodo(todo, { status: 'done' }, '已完成');
