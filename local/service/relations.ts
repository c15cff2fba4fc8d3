/*
 * Computes digests, statistics, graphs and timelines from an account's records, anew on each call.
 * The views over time start from recordsOf, whose ascending order puts the first and last mention
 * at the ends of a list; promises, topics and names come from the recollection module.
 * settleConflict finds its conflict through conflictsOf and changes the account; as it has no
 * store at hand, saving is up to its caller.
 */
import type { Recording } from '../../src/core/records/recording';
import { insightOf, learnedOf, mergePeople, peopleOf, personOf, promisesOf, rateOf, topicsOf } from './recollection';
import type { Account } from './store';

// Relations between the people and topics of the recordings, and their change over time.

const DAY_MS = 86_400_000;
/**
 * A record without a time counts as made in 1970, so it sorts first and falls out of the recent
 * periods.
 */
const madeAt = ({ created_at = 0 }: Recording) => new Date(created_at).getTime();
/**
 * The map gives a new array, so sorting leaves the order of account.records alone.
 */
const recordsOf = ({ records }: Account) =>
  records.map(({ final }) => final).sort((one, other) => madeAt(one) - madeAt(other));

export function digestOf(account: Account) {
  const week = recordsOf(account).filter((record) => Date.now() - madeAt(record) < 7 * DAY_MS);
  const { patterns, coach_advice } = insightOf(account, 7);
  const digest_html = week.flatMap(({ decisions = [] }) => decisions).map((text) => `· ${text}`).join('<br>');
  return { digest_html, patterns, coach_advice, fallback_used: true, count: week.length };
}

export const threadsOf = (account: Account) =>
  topicsOf(account).filter(({ count = 0 }) => count > 1).map(({ name, count }) => ({ name, meetings: count }));

export function portraitOf(account: Account) {
  const records = recordsOf(account);
  const promises = promisesOf(account);
  const count = (status: string) => promises.filter((promise) => promise.status === status).length;
  // Without records the divisor is 1, which makes the average 0 instead of NaN. Reaffirmed
  // promises count as pending; a status that isn't listed here shows only in the total.
  return {
    fulfillment_rate: rateOf(account),
    total_meetings: records.length,
    total_commitments: promises.length,
    total_decisions: records.flatMap(({ decisions = [] }) => decisions).length,
    avg_todos_per_meeting: records.flatMap(({ todos = [] }) => todos).length / (records.length || 1),
    fulfilled_commitments: count('fulfilled'),
    pending_commitments: count('pending') + count('reaffirmed'),
    overdue_commitments: count('overdue'),
  };
}

export function graphOf(account: Account) {
  // Someone who was only recorded alone gets no node, and total_records counts just these shared
  // recordings.
  const shared = recordsOf(account).filter(({ people = [] }) => people.length > 1);
  const met = new Map<string, number>();
  const pairs = new Map<string, { source: string; target: string; weight: number }>();
  for (const { people = [] } of shared) {
    // Sorting makes both orders of two names one pair: [B, A] and [A, B] count under the same key.
    // It works on a copy, since sort would reorder the record's own list.
    [...people].sort().forEach((source, place, all) => {
      met.set(source, (met.get(source) ?? 0) + 1);
      for (const target of all.slice(place + 1)) {
        const pair = pairs.get(`${source}\n${target}`) ?? { source, target, weight: 0 };
        pair.weight++;
        pairs.set(`${source}\n${target}`, pair);
      }
    });
  }
  const byWeight = <Item extends { weight: number }>(items: Item[]) => items.sort((one, other) => other.weight - one.weight);
  return {
    nodes: byWeight([...met].map(([name, weight]) => ({ id: name, label: name, weight }))),
    edges: byWeight([...pairs.values()]),
    total_people: met.size,
    total_records: shared.length,
  };
}

/** The positions of people (above) and topics (below), each at the time of its last mention. */
export function snapshotOf(account: Account, months = 12) {
  const start = Date.now() - months * 30 * DAY_MS;
  // Maps the start to 0 and now to 1, and clamps the rest. A month counts as 30 days, so with 12
  // months, 90 days ago gives 270 / 360 = 0.75.
  const across = (time: number) => Math.min(1, Math.max(0, (time - start) / (Date.now() - start)));
  const recent = recordsOf(account).filter((record) => madeAt(record) >= start);
  // The row puts people at heights 0.15 to 0.39 and topics at 0.65 to 0.89. Each further place in
  // a list moves x 40 days to the left: with 12 months, the third label, last mentioned now, gets
  // 280 / 360 = 0.78.
  const nodes = (['people', 'topics'] as const).flatMap((field, row) =>
    [...new Set(recent.flatMap((record) => record[field] ?? []))].map((label, place) => {
      // Not empty, because the label was taken from these recent records; the assertions below
      // depend on it.
      const records = recent.filter((record) => record[field]?.includes(label));
      return {
        id: `${field}:${label}`,
        label,
        kind: field === 'people' ? 'person' : 'project',
        x: across(madeAt(records.at(-1)!) - place * 40 * DAY_MS),
        y: 0.15 + row * 0.5 + (place % 3) * 0.12,
        r: 0.01 + records.length * 0.002,
        mention_count: records.length,
        first_seen_at: records[0]!.created_at,
        last_seen_at: records.at(-1)!.created_at,
        record_ids: records.map(({ id }) => id),
        salience: records.length / recent.length,
      };
    }),
  );
  const edges = nodes.flatMap((from, place) =>
    nodes.slice(place + 1).flatMap((to) => {
      // One shared recording is enough for an edge, and a second makes it strong.
      const both = from.record_ids.filter((id) => to.record_ids.includes(id)).length;
      return both ? [{ from: from.id, to: to.id, strong: both > 1 }] : [];
    }),
  );
  const monthAt = (x: number) => `${new Date(start + x * (Date.now() - start)).getMonth() + 1}月`;
  const timeline = [0, 0.25, 0.5, 0.75, 1].map((x) => ({ x, label: x === 1 ? '现在' : monthAt(x), is_now: x === 1 }));
  return { nodes, edges, timeline };
}

export function recallOf(account: Account, query: string) {
  const snapshot = snapshotOf(account);
  const found = snapshot.nodes.filter(({ label }) => query.includes(label));
  const narrative = found.map(({ label, mention_count }) => `${label}出现在 ${mention_count} 段录音里`).join('，');
  return { ...snapshot, recall: { node_ids: found.map(({ id }) => id), narrative } };
}

export function timeTravelOf(account: Account, person: string, topic: string | null, days: number) {
  const isRecent = (record: Recording) => Date.now() - madeAt(record) < days * DAY_MS;
  const meetings = recordsOf(account).filter((record) =>
    record.people?.includes(person) && (!topic || record.topics?.includes(topic)) && isRecent(record));
  // Undefined when the promise comes from a recording outside the chosen period or topic. The
  // promise is listed all the same, for promises are filtered by person only.
  const whenMade = (id: string) => meetings.find((record) => record.id === id)?.created_at;
  return {
    meetings_count: meetings.length,
    timeline: meetings.map(({ id, title, created_at, summary, decisions = [], todos = [] }) => (
      { id, title, created_at, summary, decisions, todos }
    )),
    commitments_evolution: promisesOf(account)
      .filter(({ person_name }) => person_name === person)
      .map(({ content, status, made_at_record, evidence }) => (
        { content, status, made_at: whenMade(made_at_record), evidence_count: evidence.length }
      )),
    decisions_evolution: meetings.flatMap(({ created_at, decisions = [] }) =>
      decisions.map((content) => ({ content, made_at: created_at }))),
    narrative: '',
  };
}

/** Pairs of names that may be the same person, for one contains the other. */
export function conflictsOf(account: Account) {
  const names = peopleOf(account).map(({ name }) => name);
  const { settled = [] } = learnedOf(account);
  // Similarity is the shorter length over the longer: 2 of 3 characters give 0.67.
  const candidate = (label: string, similarity: number) => (
    { label, rationale: `${label}出现在 ${personOf(account, label)!.meetings} 段录音里`, payload: { similarity } }
  );
  // Of two different names only the longer can contain the other, so a pair doesn't come again in
  // reverse. The shorter name leads in the id, the longer in the candidates.
  return names.flatMap((name) =>
    names
      .filter((other) => other !== name && other.includes(name))
      .map((other) => ({
        id: `${name}~${other}`,
        description: '称呼相近，可能是同一个人',
        candidates: [other, name].map((label) => candidate(label, name.length / other.length)),
      }))
      .filter(({ id }) => !settled.includes(id)),
  );
}

/** Merges the names under the chosen one; without a choice, dismisses the conflict. False for an unknown conflict. */
export function settleConflict(account: Account, id: string, chosen?: number): boolean {
  // The conflicts are computed again, so an id that is already in the settled list isn't found.
  const conflict = conflictsOf(account).find((one) => one.id === id);
  if (!conflict) return false;
  const names = conflict.candidates.map(({ label }) => label);
  // Compared with undefined because 0 is a valid choice: the longer name.
  if (chosen === undefined) (learnedOf(account).settled ??= []).push(id);
  else mergePeople(account, names[chosen]!, names.filter((_, place) => place !== chosen));
  return true;
}
