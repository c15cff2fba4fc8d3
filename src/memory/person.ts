import type { PersonStat } from '../assistant';
import { recordings } from '../core';
import { API, listOf, read, textsOf, type ServiceError } from '../net';
import { showMerged } from './merge';

/** The data about one person. Lists are in the service's order. */
export interface Person {
  name: string;
  meetings: number;
  topics: string[];
  unfulfilled_commitments: { content?: string; status?: string; due?: string; made_at?: string | number; record_id?: string }[];
  /** `at`: the time of the assignment. */
  assigned_todos: { title?: string; risk_level?: string; at?: string | number; record_id?: string }[];
  decisions: { text?: string; record_title?: string; at?: string | number }[];
  timeline: { id: string; title?: string; created_at?: string | number; decisions_count?: number; todos_count?: number }[];
}

type Sent = Partial<Omit<Person, 'topics'>> & { topics?: (string | { name?: string })[] };

/** Reads a person, also by a previous name: they may have been merged in another window or on another device. */
export async function readPerson(name: string, signal?: AbortSignal): Promise<Person> {
  const ask = async (called: string) => filled(called, await read<Sent>(API.aggPerson(called), { signal, timeoutMs: 15_000 }));
  try {
    return await ask(name);
  } catch (error) {
    if (!isNobody(error)) throw error;
    const { people } = await read<{ people?: PersonStat[] }>(API.aggPeople, { signal });
    const known = listOf(people).find(({ aliases }) => aliases?.includes(name));
    if (!known) throw error;
    const person = await ask(known.name);
    showMerged(known.name, [name]);
    return person;
  }
}

/** Removes data from recordings that the user has deleted since the reply. */
export function withoutDeleted(person: Person): Person {
  const isThere = ({ record_id }: { record_id?: string }) => !recordings.isHidden(record_id);
  const timeline = person.timeline.filter(({ id }) => !recordings.isHidden(id));
  return {
    ...person,
    meetings: person.meetings - person.timeline.length + timeline.length,
    unfulfilled_commitments: person.unfulfilled_commitments.filter(isThere),
    assigned_todos: person.assigned_todos.filter(isThere),
    timeline,
  };
}

/** True if the service doesn't know the name. */
export const isNobody = (error: unknown): boolean => (error as ServiceError).status === 404 && (error as ServiceError).isRefusal;

/** Completes the service's reply. Without `sent`, a person without data. */
export function filled(name: string, sent: Sent = {}): Person {
  const timeline = listOf(sent.timeline, { texts: ['id'], numbers: ['decisions_count', 'todos_count'] });
  return {
    name: sent.name || name,
    meetings: Number(sent.meetings) || timeline.length,
    topics: textsOf(sent.topics?.map((topic) => (typeof topic === 'object' ? topic?.name : topic))),
    unfulfilled_commitments: listOf(sent.unfulfilled_commitments, { texts: ['record_id'] }),
    assigned_todos: listOf(sent.assigned_todos, { texts: ['record_id'] }),
    decisions: listOf(sent.decisions),
    timeline,
  };
}
