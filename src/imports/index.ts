export { imports, installImports, type ImportAction, type ImportTaskView } from './entry';
export { noteOrder } from './native-notes';
