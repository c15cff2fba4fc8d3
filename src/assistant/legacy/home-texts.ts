import { isOpenTodo, isoDay, todoName, type Todo } from '../../core/todos';
import type { DocumentEntry } from '../workspace/documents';

// Texts of the assistant's earlier home.

export interface Affairs {
  meetings: number;
  /** The number of overdue promises. */
  overdue: number;
  /** The number of drafts that wait for approval. */
  pending: number;
  todos: Todo[];
  documents: DocumentEntry[];
  runs: number;
}

export const isNew = ({ meetings, pending, todos, documents, runs }: Affairs) =>
  !meetings && !pending && !todos.some(isOpenTodo) && !documents.length && !runs;

/** The summary in one sentence. */
export function inShort({ meetings, overdue, pending, todos }: Affairs): string {
  const open = todos.filter(isOpenTodo).length;
  const work = [pending && `${pending} 条待确认`, open && `${open} 个待办`].filter(Boolean).join('、');
  const known = [meetings && `已沉淀 ${meetings} 场录音`, work && `AI 整理出 ${work}`].filter(Boolean).join('，');
  const late = overdue && `有 ${overdue} 项承诺已逾期，建议先跟进`;
  return `${[known, late].filter(Boolean).join('；') || 'AI 帮你把每场录音变成可执行的待办、跟进与长期记忆'}。`;
}

export interface Priority {
  text: string;
  action: string;
  tone: 'danger' | 'warn' | 'accent';
  /** The view that it leads to, or the drafts. */
  to: 'initiatives' | 'todohub' | 'approvals';
}

const isImportant = (todo: Todo) => isOpenTodo(todo) && todo.risk_level === 'L2';

/** At most one of each kind: a promise, a draft, a todo. */
export function priorities({ overdue, pending, todos, documents }: Affairs, today = isoDay(new Date())): Priority[] {
  const found: Priority[] = [];
  if (overdue) found.push({ text: `承诺逾期 · ${overdue} 项，最伤信任先跟进`, action: '跟进', tone: 'danger', to: 'initiatives' });

  const draft = documents.find(({ kind }) => kind?.startsWith('draft'));
  const isRisky = pending > 0 && todos.some(isImportant);
  if (draft) {
    const text = `${isRisky ? '高风险待确认' : '草稿待发'} · ${draft.filename || '草稿'}`;
    found.push({ text, action: '确认', tone: isRisky ? 'warn' : 'accent', to: 'approvals' });
  }

  const isDueToday = ({ due = '' }: Todo) => due === 'today' || due.slice(0, 10) === today;
  const due = todos.find((todo) => (isOpenTodo(todo) || todo.status === 'snoozed') && isDueToday(todo));
  const todo = due ?? todos.find(isImportant);
  if (todo) {
    const text = `${due ? '今天到期' : '重要待办'} · ${todoName(todo)}${todo.owner ? `（${todo.owner}）` : ''}`;
    found.push({ text, action: '处理', tone: 'warn', to: 'todohub' });
  }
  return found;
}
