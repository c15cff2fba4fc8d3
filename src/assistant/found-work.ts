import { opener, openRecord } from '../core';
import { dotted } from '../core/text/facts';
import { contains, markedText } from '../core/text/marked-text';
import { dueDay, type Todo } from '../core/todos';
import { API, listOf, read } from '../net';
import type { ResultKind } from '../search';
import type { DocumentEntry } from './workspace/documents';

const openFound: (path: string, kind?: string) => void = opener(() =>
  import('./workspace/document-sheet').then(({ openDocument }) => openDocument));

/** The states of todos that are found, in the order of the results. */
const FOUND = ['open', 'snoozed', 'done'];

/** Results of the global search: todos of all recordings. */
export const foundTodos: ResultKind = {
  type: 'todo',
  heading: '待办',
  async find(query) {
    const { todos } = await read<{ todos?: Todo[] }>(API.wsTodosAll);
    const found = listOf(todos).filter(({ title, owner, record_title }) => contains([title, owner, record_title].join(''), query));
    return FOUND.flatMap((wanted) => found.filter(({ status = 'open' }) => status === wanted))
      .slice(0, 5)
      .map(({ title, risk_level, record_id, record_title, due }) => ({
        // A todo without a recording has nothing to open.
        open: record_id ? () => openRecord(record_id) : undefined,
        title: markedText(title, query),
        sub: dotted(risk_level, record_title && markedText(record_title, query), due && `截止 ${dueDay(due)}`),
      }));
  },
};

/** Results of the global search: documents that the assistant has written. */
export const foundArtifacts: ResultKind = {
  type: 'artifact',
  heading: '产出',
  async find(query) {
    const { artifacts } = await read<{ artifacts?: DocumentEntry[] }>(API.wsArtifacts());
    return listOf(artifacts)
      .filter(({ filename }) => contains(filename, query))
      .slice(0, 6)
      .map(({ filename, path, kind }) => ({
        open: () => openFound(path, kind),
        title: markedText(filename || path, query),
        sub: ['产出 · ', kind],
      }));
  },
};
