export { idInRecord, todoKey, todoName } from './todo-id';
export { todos } from './store';
export { dayOf, dueDay, dueText, isOpenTodo, isoDay, reminderTime, type DayWord, type Todo, type TodoChange } from './todo';
