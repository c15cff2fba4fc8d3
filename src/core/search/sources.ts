import { API, fetchTimed, readEnvelope } from '../../net';

export interface RecordSearchHit {
  id: string;
  title?: string;
  summary?: string;
  transcript_preview?: string;
  score?: number;
  /** When it was said; one of three forms. */
  start_sec?: number;
  timestamp_sec?: number;
  segment?: { start_sec?: number; text?: string };
}

export interface TranslateSessionHit {
  id: string;
  kind?: string;
  title?: string;
  lang_pair?: string;
  segments?: { src?: string; dst?: string }[];
}

export interface TodoHit {
  title?: string;
  owner?: string;
  record_id?: string;
  record_title?: string;
  risk_level?: string;
  due?: string;
}

export interface ArtifactHit {
  filename?: string;
  path: string;
  kind?: string;
}

export interface PersonHit {
  name?: string;
  meetings?: number;
  mentions?: number;
}

/** What each source found; undefined for one that could not be asked. */
export interface Answers {
  records?: RecordSearchHit[];
  translations?: TranslateSessionHit[];
  todos?: TodoHit[];
  artifacts?: ArtifactHit[];
  people?: PersonHit[];
}

/** One slow source must not keep the others from being shown. */
const PATIENCE_MS = 10_000;

/** The list that a reply's data carries under `name`. */
async function ask<T>(name: string, url: string, options?: RequestInit): Promise<T[] | undefined> {
  try {
    const { ok, data } = await readEnvelope<{ [name: string]: T[] }>(await fetchTimed(url, options, PATIENCE_MS));
    if (!ok) return undefined;
    const list = data?.[name];
    return Array.isArray(list) ? list : [];
  } catch {
    return undefined;
  }
}

/** Asks all sources at the same time. */
export async function askService(query: string): Promise<Answers> {
  const search = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify({ query, top_k: 5 }) };
  const [records, translations, todos, artifacts, people] = await Promise.all([
    ask<RecordSearchHit>('hits', API.search, search),
    ask<TranslateSessionHit>('items', `${API.translateSessions}?limit=5&q=${encodeURIComponent(query)}`),
    ask<TodoHit>('todos', `${API.wsTodos}?level=all`),
    ask<ArtifactHit>('artifacts', API.wsArtifacts()),
    ask<PersonHit>('people', API.aggPeople),
  ]);
  return { records, translations, todos, artifacts, people };
}
