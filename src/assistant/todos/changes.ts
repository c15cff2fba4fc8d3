import { toast } from '../../core';
import { todoName, todos, type Todo, type TodoChange } from '../../core/todos';
import { failureText } from '../../detail';
import { nextUndo } from './undo-toast';

export const FAILED = '操作失败，请重试';

/** Changes a todo and shows the outcome as a toast. */
export async function changeTodo(todo: Todo, fields: TodoChange, done: string, failed = FAILED): Promise<void> {
  const { status } = fields;
  // Also before a change without 撤销: the one of an earlier todo would seem to bring back what was just deleted.
  const offerUndo = status && nextUndo();
  try {
    await todos.change(todo, fields);
  } catch {
    return toast(todo.record_id ? await failureText(todo.record_id, failed) : failed);
  }
  // The todo leaves the lists of open ones: the toast is the way to undo a slip. It comes back when undoing fails, unless it would
  // seem to be about a later action.
  const reopen = () => {
    const offerAgain = nextUndo();
    return todos.change(todo, { status: 'open' }).catch(() => offerAgain(FAILED, reopen) || toast(`「${todoName(todo)}」${FAILED}`));
  };
  if (offerUndo && (status === 'done' || status === 'snoozed')) offerUndo(done, reopen);
  else toast(done);
}

export const tickTodo = (todo: Todo) => changeTodo(todo, { status: 'done' }, '已完成');
