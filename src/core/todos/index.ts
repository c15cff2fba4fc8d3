export { idInRecord, todos } from './store';
export { dayOf, isOpen, isoDay, type DayWord, type Todo, type TodoChange, type TodoCounts } from './todo';
