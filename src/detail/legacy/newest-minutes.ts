import type { Recording, RecordTodo } from '../../core';
import { entryText } from '../content/minutes';

// A recording can contain its minutes twice. Those in the metadata are newer, even if they are empty.

const newest = <Entry>(...lists: (Entry[] | undefined)[]): Entry[] => lists.find(Array.isArray) ?? [];

export const decisionsIn = ({ metadata, decisions }: Recording) => newest(metadata?.decisions, decisions).map(entryText).filter(Boolean);

export const todosIn = ({ metadata, todos }: Recording) =>
  newest(metadata?.todos, todos)
    .filter(Boolean)
    .map((todo): RecordTodo => (typeof todo === 'string' ? { title: todo } : todo));
