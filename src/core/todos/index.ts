export { idInRecord, nameInRecord, nameOf } from './todo-id';
export { todos } from './store';
export { dayOf, dueDay, isOpen, isoDay, reminderTime, type DayWord, type Todo, type TodoChange, type TodoCounts } from './todo';
