import { API, asText, listOf, read } from '../net';

/** What the recordings hold about one person. Lists are in the service's order. */
export interface Person {
  name: string;
  meetings: number;
  topics: string[];
  unfulfilled_commitments: { content?: string; status?: string; due?: string; made_at?: string | number; record_id?: string }[];
  /** `at` is when it was assigned. */
  assigned_todos: { title?: string; risk_level?: string; at?: string | number; record_id?: string }[];
  decisions: { text?: string; record_title?: string; at?: string | number }[];
  timeline: { id: string; title?: string; created_at?: string | number; decisions_count?: number; todos_count?: number }[];
}

type Sent = Partial<Omit<Person, 'topics'>> & { topics?: (string | { name?: string })[] };

export async function readPerson(name: string, signal?: AbortSignal): Promise<Person> {
  return filled(name, await read<Sent>(API.aggPerson(name), { signal, timeoutMs: 15_000 }));
}

/** Without `sent`, somebody of whom the service knows nothing. */
export function filled(name: string, sent: Sent = {}): Person {
  const timeline = listOf(sent.timeline);
  return {
    name: sent.name || name,
    meetings: sent.meetings || timeline.length,
    topics: (Array.isArray(sent.topics) ? sent.topics : []).map((topic) => asText(typeof topic === 'object' ? topic?.name : topic)).filter(Boolean),
    unfulfilled_commitments: listOf(sent.unfulfilled_commitments),
    assigned_todos: listOf(sent.assigned_todos),
    decisions: listOf(sent.decisions),
    timeline,
  };
}
