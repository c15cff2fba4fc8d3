import { emit, on, recordings, type Recording } from '../core';
import { eachOnce } from '../core/lists/each-once';
import { readPage } from '../core/records/read-page';
import { isOpenTodo, todos, type Todo } from '../core/todos';
import { API, asText, dataOwner, identified, inForm, listOf, loadJson, read, saveJson, whenUserLeaves, type ServiceError } from '../net';
import { withoutNulls } from '../shell/without-nulls';
import { countDrafts, type RunSummary } from './runs/agent-run';

// The service's overview of the user's affairs: people, topics, follow-ups, runs and drafts. The assistant's tab and the memory
// screens share this copy, and read it again only when it is older than a minute. Todos are read along with it, into their
// own store.

declare module '../core/events' {
  interface AppEvents {
    'briefing-changed': void;
    /** The user has merged several names of one person, and the service has accepted it. */
    'people-merged': { name: string; aliases: string[] };
  }
}

export interface PersonStat {
  id?: string | number;
  name: string;
  mentions?: number;
  meetings?: number;
  /** Percent. */
  fulfillment_rate?: number | null;
  /** 0 to 1. */
  salience?: number;
  pending_commitments?: number;
  fulfilled_commitments?: number;
  avoidance_count?: number;
  aliases?: string[];
  collaboration_strength?: { with_id: string | number; weight: number }[];
  last_at?: string | number;
}

export interface TopicStat {
  name: string;
  kind?: string;
  count?: number;
  decision_count?: number;
  reversed_decisions?: number;
  open_commitments?: number;
  avoided_by_count?: number;
  salience?: number;
}

/** A suggested follow-up, such as a promise that is due, or a question that keeps being put off. */
export interface Initiative {
  id: string;
  kind?: string;
  title?: string;
  content?: string;
  rationale?: string;
  target?: { person_name?: string; topic_name?: string; commitment_id?: string };
  suggested_channel?: string;
  draft_body?: string;
  due?: string | number;
  due_at?: string | number;
  record_id?: string;
  record_title?: string;
  owner?: string;
}

/** Lists are in the service's order. The names of the fields are also those of the stored snapshot. */
export interface Briefing {
  /** The number of drafts that wait for approval, including those of runs too old to be in `runs`. Older services don't tell it. */
  pending?: number;
  runs: RunSummary[];
  /** Pending follow-ups. */
  inits: Initiative[];
  /** Ids of the promises that have been kept. The service may go on listing their follow-ups. */
  kept: string[];
  people: PersonStat[];
  topics: TopicStat[];
  stats: { records?: number; total_records?: number; count?: number };
  /** The latest recordings, archived translations among them. */
  recents: Recording[];
}

const NOTHING: Briefing = { pending: 0, runs: [], inits: [], kept: [], people: [], topics: [], stats: {}, recents: [] };

const FRESH_MS = 60_000;
const LIMIT_MS = 15_000;

/** Undefined before the first answer, unless the device has a snapshot. */
let known: Briefing | undefined;
/** When the reads of everything in `known` began; 0 when a part is older. */
let readAt = 0;
/** When the service's data last changed: answers to earlier reads are outdated. */
let changedAt = 0;
let reading: Promise<boolean> | undefined;
/** Grows when answers to reads under way must be discarded: those for another user, or from before people were merged. */
let generation = 0;

type Read = (anew?: boolean) => Promise<Partial<Briefing>>;

const ask = <Data extends object>(address: string, anew?: boolean) => read<Data>(address, { timeoutMs: LIMIT_MS, anew });

async function readRuns(anew?: boolean): Promise<Partial<Briefing>> {
  const data = await ask<{ runs?: RunSummary[]; pending_total?: number }>(API.wsRuns, anew);
  const runs = listOf(data.runs, { texts: ['record_id', 'record_title'], numbers: ['tool_calls', 'artifacts'] });
  return { runs, pending: inForm(data, { numbers: ['pending_total'] }).pending_total };
}

async function readInitiatives(anew?: boolean): Promise<Partial<Briefing>> {
  const data = await ask<{ initiatives?: Initiative[]; items?: Initiative[] }>(API.initiativesList, anew);
  const texts = ['title', 'content', 'owner', 'draft_body', 'record_id', 'record_title'] as const;
  return { inits: identified(data.initiatives ?? data.items, { texts }) };
}

/** These parts are shown together; the rest may come later. */
const URGENT: Read[] = [readRuns, readInitiatives, () => todos.load().then(() => ({}))];

const readPeople: Read = async () =>
  ({ people: listOf((await ask<{ people?: PersonStat[] }>(API.aggPeople)).people).filter(({ name }) => name) });

const readTopics: Read = async () => {
  const { topics } = await ask<{ topics?: TopicStat[] }>(API.aggTopics);
  return { topics: listOf(topics, { numbers: ['count'] }).filter(({ name }) => name) };
};

const readKept: Read = async (anew) => {
  try {
    const { commitments } = await ask<{ commitments?: { id: string; status?: string }[] }>(API.commitmentsList, anew);
    return { kept: identified(commitments).filter(({ status }) => status === 'fulfilled').map(({ id }) => id) };
  } catch (error) {
    // Without a network, the follow-ups stay as they were, too.
    if ((error as ServiceError).status === 0) throw error;
    // All follow-ups are shown: a kept promise may have been taken up again.
    return { kept: [] };
  }
};

const REST: Read[] = [
  readKept,
  readPeople,
  readTopics,
  async () => ({ stats: await ask<Briefing['stats']>(API.stats) }),
  async () => ({ recents: (await readPage(API.recordsRecent, { timeoutMs: LIMIT_MS })).records }),
];

/** The latest outcome of each read, with the number of the call it belongs to. */
const outcomes = new Map<Read, { isRead: boolean; asked: number }>();
let questions = 0;

/** Reads parts and shows them. A part that fails, or whose answer is older than the shown one, stays. False when one has failed. */
async function readParts(reads: Read[], anew?: boolean): Promise<boolean> {
  const current = generation;
  const asked = ++questions;
  const answers = await Promise.allSettled(reads.map((readPart) => readPart(anew)));
  if (current !== generation) return false;
  const parts = answers.flatMap((answer, index) => {
    const part = reads[index]!;
    if (asked < (outcomes.get(part)?.asked ?? 0)) return [];
    const isRead = answer.status === 'fulfilled';
    outcomes.set(part, { isRead, asked });
    return isRead ? [answer.value] : [];
  });
  known = Object.assign({}, known ?? NOTHING, ...parts) as Briefing;
  emit('briefing-changed');
  return answers.every(({ status }) => status === 'fulfilled');
}

/** Follow-ups that the user has sent or dismissed. */
const settled = new Set<string>();

/** The service may still list follow-ups that were just settled, and entries of deleted recordings. */
function withoutSettled(about: Briefing): Briefing {
  const isThere = ({ record_id }: { record_id?: string }) => !recordings.isHidden(record_id);
  const isOpen = (initiative: Initiative) => isThere(initiative) && !settled.has(initiative.id);
  const runs = about.runs.filter(isThere);
  return {
    ...about,
    runs,
    pending: about.pending && Math.max(0, about.pending - countDrafts(about.runs) + countDrafts(runs)),
    inits: about.inits.filter(isOpen),
    recents: about.recents.filter(({ id }) => !recordings.isHidden(id)),
  };
}

/** Reads a part after a change. `anew`: the answer to a read under way, which would be shared otherwise, may lack the change. */
const readAgain = (part: Read) => readParts([part], true).finally(saveSnapshot);

type Outcome = 'loading' | 'failed' | 'read';

function outcomeOf(...reads: Read[]): Outcome {
  const all = reads.map((part) => outcomes.get(part)?.isRead);
  return all.includes(false) ? 'failed' : all.includes(undefined) ? 'loading' : 'read';
}

async function readAll(): Promise<boolean> {
  const began = Date.now();
  const current = generation;
  const isWhole = (await Promise.all([readParts(URGENT), readParts(REST)])).every(Boolean);
  if (current !== generation) return false;
  if (isWhole) readAt = began;
  saveSnapshot();
  return isWhole;
}

function discardReads(): void {
  generation++;
  reading = undefined;
  readAt = 0;
}

export const briefing = {
  /** Undefined until something is known. 'briefing-changed' follows each change. */
  get now(): Briefing | undefined {
    return known && withoutSettled(known);
  },

  /** Only when it is 'read' does an empty list mean that there is nothing. `memory`: people and topics. */
  get outcome(): { matters: Outcome; drafts: Outcome; people: Outcome; memory: Outcome } {
    const [people, memory] = [outcomeOf(readPeople), outcomeOf(readPeople, readTopics)];
    return { matters: outcomeOf(...URGENT), drafts: outcomeOf(readRuns), people, memory };
  },

  /**
   * Reads everything that is older than a minute; with `anew`, everything. Never rejects: a part that fails stays as it was,
   * and the result is false.
   */
  refresh(anew = false): Promise<boolean> {
    // A time that is still to come is from before the device's clock was set back.
    if (!anew && readAt >= changedAt && Math.abs(Date.now() - readAt) < FRESH_MS) return Promise.resolve(true);
    if (reading) return reading;
    const own = readAll().finally(() => reading === own && (reading = undefined));
    return (reading = own);
  },

  /** Reads the runs and the number of drafts again, after a decision. */
  refreshRuns: (): Promise<boolean> => readAgain(readRuns),

  /** Reads the follow-ups and the kept promises again. False when the follow-ups can't be read. */
  refreshInitiatives(): Promise<boolean> {
    void readAgain(readKept);
    return readAgain(readInitiatives);
  },

  /** Hides a follow-up that was sent or dismissed, also while the service still lists it. */
  settle(id: string): void {
    settled.add(id);
    saveSnapshot();
    emit('briefing-changed');
  },
};

// A short snapshot is stored, so that the tab is there at once after the next start.

const SNAPSHOT = 'od_ag_cache_v1';

interface Snapshot {
  at: number;
  uid: string;
  data: Briefing & { todos: Todo[] };
}

function saveSnapshot(): void {
  if (!known) return;
  const about = withoutSettled(known);
  const recents = about.recents.slice(0, 30).map(({ id, title, created_at, metadata }) =>
    ({ id, title, created_at, metadata: metadata?.source ? { source: metadata.source } : {} }));
  const data = {
    ...about,
    todos: (todos.list ?? []).map(todos.now).filter(isOpenTodo).slice(0, 12),
    runs: about.runs.slice(0, 6),
    inits: about.inits.slice(0, 6),
    people: about.people.slice(0, 8),
    topics: about.topics.slice(0, 6),
    recents,
  };
  saveJson(SNAPSHOT, { at: readAt, uid: dataOwner() ?? '', data } satisfies Snapshot);
}

/** Shows the snapshot, if it is the user's own. */
export function showSnapshot(): void {
  const kept = loadJson<Snapshot>(SNAPSHOT);
  if (!kept?.data || known || asText(kept.uid) !== (dataOwner() ?? '')) return;
  // Earlier versions have stored the service's replies as they came.
  const { todos: keptTodos, ...data } = withoutNulls(kept.data);
  todos.showCached(keptTodos);
  known = { ...NOTHING, ...data, pending: Number(data.pending) || 0 };
  emit('briefing-changed');
}

// The merged names are shown at once, then everything is read again.
on('people-merged', ({ name, aliases }) => {
  discardReads();
  if (known) {
    const renamed = known.people.map((person) => (aliases.includes(person.name) ? { ...person, name } : person));
    known = { ...known, people: eachOnce(renamed, ({ name }) => name) };
    emit('briefing-changed');
  }
  void briefing.refresh();
});

const markOutdated = () => void (changedAt = Date.now());

on('record-hidden', () => emit('briefing-changed'));
on('record-kept', () => emit('briefing-changed'));
on('record-deleted', markOutdated);

on('drafts-changed', () => void briefing.refreshRuns());

on('assistant-worked', markOutdated);

// New minutes bring new todos and follow-ups.
on('pending-changed', ({ state }) => state === 'done' && markOutdated());

let saving = 0;
// A ticked todo must not be open again after the next start.
on('todos-changed', () => {
  clearTimeout(saving);
  saving = window.setTimeout(saveSnapshot, 500);
});

whenUserLeaves(() => {
  discardReads();
  known = undefined;
  settled.clear();
  outcomes.clear();
  emit('briefing-changed');
});
