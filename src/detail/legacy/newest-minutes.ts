import type { Recording } from '../../core';

// A recording can contain its minutes twice. Those in the metadata are newer, even if they are empty.

export const decisionsIn = ({ metadata, decisions = [] }: Recording) => metadata?.decisions ?? decisions;

export const todosIn = ({ metadata, todos = [] }: Recording) => metadata?.todos ?? todos;
