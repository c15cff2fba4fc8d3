export { idInRecord, todos } from './store';
export { dayOf, isOpen, type DayWord, type Todo, type TodoChange, type TodoCounts } from './todo';
