import type { Initiative, PersonStat, TopicStat } from '../../src/assistant/briefing';
import type { Recording } from '../../src/core/records/recording';
import { shelf, type Account } from './store';
import { gatherTodos } from './todos';

// Collects people, topics and promises from all recordings. A todo with an owner counts as that person's promise.

interface Preference {
  id: string;
  kind: string;
  source: string;
  confidence: number;
  muted: boolean;
  statement: string;
  rationale?: string;
}

interface Reflection {
  id: string;
  seed_pattern: { kind: string; text: string };
  turns: { role: 'user' | 'agent'; text: string }[];
  completed_at?: number;
}

interface Learned {
  /** Confirmed states of promises, by id. */
  promises: { [id: string]: 'fulfilled' | 'reaffirmed' };
  /**
   * Sent and dismissed ones stay in the list, because `lookForFollowUps` uses their ids to avoid
   * preparing them again.
   */
  initiatives: (Initiative & { status: 'pending' | 'sent' | 'dismissed' })[];
  preferences: Preference[];
  reflections: Reflection[];
  /** The ids of name conflicts that the user has dismissed. */
  settled?: string[];
  /** Merged names of people, each with the name that replaces it. */
  merged?: { [alias: string]: string };
}

/**
 * Callers change the result in place, so they depend on the shelf returning the stored object.
 */
export const learnedOf = (account: Account) =>
  shelf<Learned>(account, 'memory', () => ({ promises: {}, initiatives: [], preferences: [], reflections: [] }));

/**
 * The finished data, even of recordings that the API still shows as being processed. These are the
 * stored objects, not copies.
 */
const recordsOf = ({ records }: Account) => records.map(({ final }) => final);
/**
 * A recording without a date counts as made in 1970, and so as the oldest.
 */
const madeAt = ({ created_at = 0 }: Recording) => new Date(created_at).getTime();

export function promisesOf(account: Account) {
  const { promises } = learnedOf(account);
  return gatherTodos(account)
    .filter(({ owner, status }) => owner && status !== 'deleted' && status !== 'canceled')
    .map(({ id, title = '', owner, due, status, bucket, record_id = '' }) => ({
      id,
      person_name: owner,
      content: title,
      due,
      status: promises[id] ?? (status === 'done' ? 'fulfilled' : bucket === 'overdue' ? 'overdue' : 'pending'),
      made_at_record: record_id,
      evidence: [{ record_id }],
    }));
}

/**
 * Overdue and reaffirmed promises count as open too.
 */
export const isOpenPromise = ({ status }: { status: string }) => status !== 'fulfilled';

/** The people or topics of the recordings, most frequent first. */
function named(account: Account, field: 'people' | 'topics'): [name: string, records: Recording[]][] {
  const all = new Map<string, Recording[]>();
  for (const record of recordsOf(account)) {
    // The Set counts a name once per recording, even if it is listed twice.
    for (const name of new Set(record[field] ?? [])) all.set(name, [...(all.get(name) ?? []), record]);
  }
  // The sort is stable: names with equal counts stay in the order in which they first appeared.
  return [...all].sort(([, one], [, other]) => other.length - one.length);
}

/**
 * The name serves as the id, so a merge changes it. Mentions and meetings are both the number of
 * recordings. With `merged` as { Al: 'Alan' }, Alan gets the alias Al.
 */
export const peopleOf = (account: Account): PersonStat[] =>
  named(account, 'people').map(([name, records]) => ({
    id: name,
    name,
    mentions: records.length,
    meetings: records.length,
    pending_commitments: promisesOf(account).filter((promise) => promise.person_name === name && isOpenPromise(promise)).length,
    last_at: Math.max(...records.map(madeAt)),
    aliases: Object.entries(learnedOf(account).merged ?? {}).flatMap(([alias, kept]) => (kept === name ? alias : [])),
  }));

export const topicsOf = (account: Account): TopicStat[] =>
  named(account, 'topics').map(([name, records]) => ({ name, count: records.length }));

export function personOf(account: Account, name: string) {
  const records = named(account, 'people').find(([one]) => one === name)?.[1];
  if (!records) return undefined;
  // This order also puts the topics of the latest recordings first.
  const newest = [...records].sort((one, other) => madeAt(other) - madeAt(one));
  // Searches only the recordings that name this person. For a promise from any other one, the date
  // is undefined.
  const whenMade = (id = '') => records.find((record) => record.id === id)?.created_at;
  return {
    name,
    meetings: records.length,
    topics: [...new Set(newest.flatMap(({ topics = [] }) => topics))],
    unfulfilled_commitments: promisesOf(account)
      .filter((promise) => promise.person_name === name && isOpenPromise(promise))
      .map(({ content, status, due, made_at_record: record_id }) => ({ content, status, due, made_at: whenMade(record_id), record_id })),
    assigned_todos: gatherTodos(account)
      .filter(({ owner, status }) => owner === name && status === 'open')
      .map(({ title, risk_level, record_id }) => ({ title, risk_level, at: whenMade(record_id), record_id })),
    decisions: newest.flatMap(({ title, created_at, decisions = [] }) =>
      decisions.map((text) => ({ text, record_title: title, at: created_at }))),
    timeline: newest.map(({ id, title, created_at, decisions = [], todos = [] }) => (
      { id, title, created_at, decisions_count: decisions.length, todos_count: todos.length }
    )),
  };
}

/** A topic with its recordings, oldest first. */
export function topicOf(account: Account, name: string) {
  const records = named(account, 'topics').find(([one]) => one === name)?.[1];
  if (!records) return undefined;
  // Sorts a copy, so `people_involved` below keeps the order of the account's records.
  const oldestFirst = [...records].sort((one, other) => madeAt(one) - madeAt(other));
  const timeline = oldestFirst.map(({ id, title, created_at, summary, decisions = [] }) => (
    { id, title, created_at, summary, decisions }
  ));
  return {
    name,
    meetings: records.length,
    people_involved: [...new Set(records.flatMap(({ people = [] }) => people))],
    decisions_count: timeline.reduce((sum, { decisions }) => sum + decisions.length, 0),
    timeline,
  };
}

/** Replaces other names of a person by one. Returns the number of changed recordings. */
export function mergePeople(account: Account, canonical: string, aliases: string[]): number {
  const rename = (name: string) => (aliases.includes(name) ? canonical : name);
  const learned = learnedOf(account);
  // Earlier merges follow the new one. With Al already replaced by Alan, merging Alan into Alan B.
  // makes both Al and Alan point to Alan B.
  const earlier = Object.entries(learned.merged ?? {}).map(([alias, kept]) => [alias, rename(kept)]);
  learned.merged = Object.fromEntries([...earlier, ...aliases.map((alias) => [alias, canonical])]);
  // Must be collected before the renaming, after which the aliases could no longer be found.
  const changed = recordsOf(account).filter(({ people = [] }) => people.some((name) => aliases.includes(name)));
  for (const record of changed) {
    // If a recording names both Al and Alan, the renaming gives Alan twice, and the Set keeps one.
    record.people = [...new Set(record.people!.map(rename))];
    record.todos = record.todos?.map((todo) => (todo.owner ? { ...todo, owner: rename(todo.owner) } : todo));
  }
  return changed.length;
}

/** Prepares a message for each overdue promise, and for the first decision of each recording older than two weeks. */
export function lookForFollowUps(account: Account): void {
  const { initiatives } = learnedOf(account);
  // The ids are built from the promise or recording, so repeated runs add nothing twice, and a
  // dismissed initiative doesn't return.
  const add = (initiative: Initiative) => {
    if (!initiatives.some(({ id }) => id === initiative.id)) initiatives.push({ ...initiative, status: 'pending' });
  };
  for (const { id, person_name = '', content, status } of promisesOf(account)) {
    if (status !== 'overdue') continue;
    add({
      id: `follow-${id}`,
      kind: 'follow_up_overdue_commitment',
      title: content,
      target: { person_name, commitment_id: id },
      suggested_channel: 'im',
      draft_body: `${person_name}，你好！想跟进一下「${content}」，现在进展如何？需要我帮忙吗？`,
    });
  }
  for (const { id, title = '录音', people = [], decisions = [], created_at = 0 } of recordsOf(account)) {
    // Recordings without decisions are passed over. A missing date counts as 1970, so such a
    // recording is always old enough.
    if (!decisions[0] || Date.now() - new Date(created_at).getTime() < 14 * 86_400_000) continue;
    add({
      id: `reaffirm-${id}`,
      kind: 'reaffirm_stale_decision',
      title: decisions[0],
      rationale: `「${title}」之后没有再提起`,
      target: { person_name: people[0] },
      suggested_channel: 'email',
      draft_body: `大家好，\n\n在「${title}」上我们决定：${decisions[0]}。\n这个决定仍然有效吗？`,
    });
  }
}

export function insightOf(account: Account, days: number) {
  // Limits only the number of meetings. The other figures cover all recordings.
  const since = Date.now() - days * 86_400_000;
  const promises = promisesOf(account);
  const late = promises.filter(({ status }) => status === 'overdue');
  // The most frequent person with at least two open promises, as `peopleOf` sorts by frequency.
  const idle = peopleOf(account).find(({ pending_commitments = 0 }) => pending_commitments > 1);
  const brokenPromises = {
    kind: 'broken_commitment',
    severity: 'high',
    text: `${late.length} 个承诺过了期限还没有兑现`,
    evidence_record_ids: [...new Set(late.map(({ made_at_record }) => made_at_record))],
  };
  // A function, because `personOf` needs a name that exists. The name comes from `peopleOf`, which
  // groups the same recordings, so the result is defined.
  const avoidanceOf = (name: string) => ({
    kind: 'recurring_avoidance',
    severity: 'medium',
    text: `和${name}约好的事一再往后推`,
    evidence_record_ids: personOf(account, name)!.timeline.map(({ id }) => id),
  });
  return {
    metrics: {
      meetings: recordsOf(account).filter((record) => madeAt(record) >= since).length,
      fulfillment_rate: rateOf(account),
      decision_reversals: 0,
      commitments_made: promises.length,
      top_topics: topicsOf(account).map(({ name, count }) => ({ name, mentions: count })),
      top_collaborators: peopleOf(account).map(({ name, meetings }) => ({ name, meetings })),
    },
    period: { label: `最近 ${days} 天` },
    patterns: [
      ...(late.length ? [brokenPromises] : []),
      ...(idle ? [avoidanceOf(idle.name)] : []),
    ],
    coach_advice: late.length ? ['先把过期的承诺说清楚：兑现、改期，或者放下。'] : [],
    blind_spots: [],
    next_actions: late.slice(0, 3).map(({ person_name, content }) => (
      { title: `跟进：${content}`, rationale: '已经过了约定的日期', target_kind: 'follow_up', target_ref: person_name }
    )),
    fallback_used: true,
  };
}

/** The percentage of fulfilled promises. */
export function rateOf(account: Account): number {
  const promises = promisesOf(account);
  // Two of three fulfilled give 67. Without promises the rate is 0, which avoids dividing by zero.
  return promises.length ? Math.round((100 * promises.filter((promise) => !isOpenPromise(promise)).length) / promises.length) : 0;
}
