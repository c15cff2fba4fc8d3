import { emit, on, recordings, type Recording } from '../core';
import { eachOnce } from '../core/lists/each-once';
import { isOpen, todos, type Todo } from '../core/todos';
import { API, dataOwner, listOf, loadJson, read, saveJson, whenUserLeaves } from '../net';
import type { RunSummary } from './runs/agent-run';

// What the service knows of the user's affairs: who they meet, what about, what is promised and what waits for them.
// The assistant's tab and the memory screens draw from the same copy; entering them asks again only once it is old.
// The todos themselves are in the store of todos and are kept fresh along with the rest.

declare module '../core/events' {
  interface AppEvents {
    'briefing-changed': void;
    /** Several names turned out to be one person's; the service knows it by now. */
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

/** Something to follow up: a promise that is due, a question that keeps being put off. */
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

/** Lists are in the service's order. The names are those of the copy on the device. */
export interface Briefing {
  /** Actions that wait for the user's approval, also those of runs that `runs` doesn't reach back to. */
  pending: number;
  runs: RunSummary[];
  /** Pending follow-ups. */
  inits: Initiative[];
  people: PersonStat[];
  topics: TopicStat[];
  stats: { records?: number; total_records?: number; count?: number };
  /** The latest recordings, archived translations among them. */
  recents: Recording[];
}

const NOTHING: Briefing = { pending: 0, runs: [], inits: [], people: [], topics: [], stats: {}, recents: [] };

const FRESH_MS = 60_000;
const LIMIT_MS = 15_000;

/** Nothing before the first answer, unless the device had a copy. */
let known: Briefing | undefined;
/** When the reads began that everything in `known` is from; 0 when some of it is older. */
let readAt = 0;
/** When something happened that earlier questions' answers don't know of. */
let changedAt = 0;
let reading: Promise<boolean> | undefined;
/** Grows when answers to earlier questions are of no use any more: they are somebody else's, or from before a change. */
let era = 0;

type Read = (anew?: boolean) => Promise<Partial<Briefing>>;

const ask = <Data extends object>(address: string, anew?: boolean) => read<Data>(address, { timeoutMs: LIMIT_MS, anew });

async function readRuns(anew?: boolean): Promise<Partial<Briefing>> {
  const data = await ask<{ runs?: RunSummary[]; pending_total?: number }>(API.wsRuns, anew);
  return { runs: listOf(data.runs), pending: Number(data.pending_total) || 0 };
}

async function readInitiatives(anew?: boolean): Promise<Partial<Briefing>> {
  const data = await ask<{ initiatives?: Initiative[]; items?: Initiative[] }>(API.initiativesList, anew);
  return { inits: listOf(data.initiatives ?? data.items) };
}

/** What has to be done now is shown together; the rest may come later. */
const URGENT: Read[] = [readRuns, readInitiatives, () => todos.load().then(() => ({}))];

const readPeople: Read = async () => ({ people: listOf((await ask<{ people?: PersonStat[] }>(API.aggPeople)).people).filter(({ name }) => name) });

const REST: Read[] = [
  readPeople,
  async () => ({ topics: listOf((await ask<{ topics?: TopicStat[] }>(API.aggTopics)).topics).filter(({ name }) => name) }),
  async () => ({ stats: await ask<Briefing['stats']>(API.stats) }),
  async () => {
    const data = await ask<{ items?: Recording[]; records?: Recording[] }>(API.recordsRecent);
    return { recents: listOf(data.items ?? data.records) };
  },
];

/** Whether the service has answered a read at last, and which question that answer belongs to. */
const outcomes = new Map<Read, { isRead: boolean; asked: number }>();
let questions = 0;

/** A read that fails leaves what was known, and so does the late answer to an older question. False when one failed. */
async function take(reads: Read[], anew?: boolean): Promise<boolean> {
  const asking = era;
  const asked = ++questions;
  const answers = await Promise.allSettled(reads.map((readPart) => readPart(anew)));
  if (asking !== era) return false;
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

/** The service may still name what the user has just settled, or what belongs to a recording that was deleted. */
function withoutPast(about: Briefing): Briefing {
  const isThere = ({ record_id }: { record_id?: string }) => !recordings.isHidden(record_id);
  const isOpen = (initiative: Initiative) => isThere(initiative) && !settled.has(initiative.id);
  return { ...about, runs: about.runs.filter(isThere), inits: about.inits.filter(isOpen), recents: about.recents.filter(({ id }) => !recordings.isHidden(id)) };
}

/** After a change: an answer that is already on its way, which reads share otherwise, doesn't know of it. */
const takeAnew = (part: Read) => take([part], true).finally(keep);

type Outcome = 'loading' | 'failed' | 'read';

function outcomeOf(...reads: Read[]): Outcome {
  const all = reads.map((part) => outcomes.get(part)?.isRead);
  return all.includes(false) ? 'failed' : all.includes(undefined) ? 'loading' : 'read';
}

async function readAll(): Promise<boolean> {
  const began = Date.now();
  const asking = era;
  const isWhole = (await Promise.all([take(URGENT), take(REST)])).every(Boolean);
  if (asking !== era) return false;
  if (isWhole && began >= changedAt) readAt = began;
  keep();
  return isWhole;
}

function startAnew(): void {
  era++;
  reading = undefined;
  readAt = 0;
}

export const briefing = {
  /** Undefined until something is known. 'briefing-changed' tells of anything new. */
  get now(): Briefing | undefined {
    return known && withoutPast(known);
  },

  /** Whether an empty list means that there is nothing. */
  get outcome(): { matters: Outcome; drafts: Outcome; people: Outcome } {
    return { matters: outcomeOf(...URGENT), drafts: outcomeOf(readRuns), people: outcomeOf(readPeople) };
  },

  /**
   * Asks the service unless everything is from the last minute, or `anew` in any case. Never rejects: what fails stays as it was, and the
   * answer is false.
   */
  refresh(anew = false): Promise<boolean> {
    if (!anew && Date.now() - readAt < FRESH_MS) return Promise.resolve(true);
    if (reading) return reading;
    const own = readAll().finally(() => reading === own && (reading = undefined));
    return (reading = own);
  },

  /** Asks again what waits for the user's approval, after one of them was decided. */
  async refreshRuns(): Promise<void> {
    await takeAnew(readRuns);
  },

  /** Asks again what there is to follow up. False when that failed. */
  refreshInitiatives: (): Promise<boolean> => takeAnew(readInitiatives),

  /** A follow-up was sent or dismissed: it is gone, whether or not the service can be asked again. */
  settle(id: string): void {
    settled.add(id);
    keep();
    emit('briefing-changed');
  },
};

// The copy on the device, so that the tab is there at once on the next start. It is short: storage is small.

const SNAPSHOT = 'od_ag_cache_v1';

interface Snapshot {
  at: number;
  uid: string;
  data: Briefing & { todos: Todo[] };
}

function keep(): void {
  if (!known) return;
  const about = withoutPast(known);
  const recents = about.recents.slice(0, 30).map(({ id, title, created_at, metadata }) => ({ id, title, created_at, metadata: metadata?.source ? { source: metadata.source } : {} }));
  const data = {
    ...about,
    todos: (todos.list ?? []).map(todos.now).filter(isOpen).slice(0, 12),
    runs: about.runs.slice(0, 6),
    inits: about.inits.slice(0, 6),
    people: about.people.slice(0, 8),
    topics: about.topics.slice(0, 6),
    recents,
  };
  saveJson(SNAPSHOT, { at: readAt, uid: dataOwner() ?? '', data } satisfies Snapshot);
}

/** Somebody else's copy is left alone. */
export function showSnapshot(): void {
  const kept = loadJson<Snapshot>(SNAPSHOT);
  if (!kept?.data || known || kept.uid !== (dataOwner() ?? '')) return;
  const { todos: keptTodos, ...data } = kept.data;
  todos.showCached(listOf(keptTodos));
  known = { ...NOTHING, ...data };
  emit('briefing-changed');
}

// It shows at once; then everything is asked again.
on('people-merged', ({ name, aliases }) => {
  startAnew();
  if (known) {
    const renamed = known.people.map((person) => (aliases.includes(person.name) ? { ...person, name } : person));
    known = { ...known, people: eachOnce(renamed, ({ name }) => name) };
    emit('briefing-changed');
  }
  void briefing.refresh();
});

function outdate(): void {
  changedAt = Date.now();
  readAt = 0;
}

on('record-deleted', () => {
  outdate();
  emit('briefing-changed');
});
on('record-kept', () => emit('briefing-changed'));

on('drafts-changed', () => void briefing.refreshRuns());

on('assistant-worked', outdate);

// New minutes bring new matters.
on('pending-changed', ({ state }) => state === 'done' && outdate());

let keeping = 0;
// A todo that was ticked a moment ago isn't open again on the next start.
on('todos-changed', () => {
  clearTimeout(keeping);
  keeping = window.setTimeout(keep, 500);
});

whenUserLeaves(() => {
  startAnew();
  known = undefined;
  settled.clear();
  outcomes.clear();
  emit('briefing-changed');
});
