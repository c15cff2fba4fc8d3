/*
 * Fetches the five parts of the memory cards' data from the service and puts such data into a form
 * that can be drawn. A reading runs the five requests side by side and yields one object, in which
 * a failed part is undefined. Cleaning is a separate step, so that raw and partial data can first
 * be merged and stored. The names of the portrait's figures are listed once and serve both its
 * type and the handling of its numbers.
 */
import type { PersonStat, TopicStat } from '../../assistant';
import { API, inForm, listOf, read } from '../../net';
import type { Pattern } from '../pattern';

export interface Digest {
  digest_html?: string;
  patterns?: Pattern[];
  coach_advice?: string[];
  fallback_used?: boolean;
  /** The number of the week's recordings. */
  count?: number;
}

const FIGURES = [
  'fulfillment_rate', 'completion_rate', 'l2_pass_rate', 'l2_total', 'l2_approved', 'l2_rejected', 'avg_todos_per_meeting',
  'total_meetings', 'total_decisions', 'fulfilled_commitments', 'pending_commitments', 'overdue_commitments',
  'abandoned_commitments', 'reversed_count', 'decision_reversal_rate',
] as const;

export type Portrait = { [figure in (typeof FIGURES)[number]]?: number } & {
  decision_position?: string | { sample?: number; early_pct?: number; middle_pct?: number; late_pct?: number };
};

export interface Thread {
  name?: string;
  meetings?: number;
}

export interface Memory {
  people?: PersonStat[];
  topics?: TopicStat[];
  threads?: Thread[];
  digest?: Digest;
  portrait?: Portrait;
}

/** Parts that couldn't be read are undefined. `anew`: the service regenerates the weekly digest, which takes a while. */
export async function readMemory(anew: boolean, signal: AbortSignal): Promise<Memory> {
  // Each request catches its own failure. Otherwise a single rejection would make `Promise.all`
  // reject and lose the other four answers.
  const ask = <Data extends object>(address: string) => read<Data>(address, { signal }).catch(() => undefined);
  const [people, topics, threads, digest, portrait] = await Promise.all([
    ask<{ people?: PersonStat[] }>(API.aggPeople),
    ask<{ topics?: TopicStat[] }>(API.aggTopics),
    ask<{ threads?: Thread[] }>(API.aggThreads),
    ask<Digest>(anew ? API.aggDigestAnew : API.aggDigest),
    ask<Portrait>(API.aggPortrait),
  ]);
  // `people && …` keeps a failed request (undefined) apart from an answer that has no list (an
  // empty array). The caller counts undefined as a failure and keeps its older data for that part.
  return {
    people: people && (people.people ?? []),
    topics: topics && (topics.topics ?? []),
    threads: threads && (threads.threads ?? []),
    digest,
    portrait,
  };
}

/** The data with their fields in form, whether they come from the service, the stored copy or an outside script. */
export const wellFormedMemory = ({ people, topics, threads, digest = {}, portrait = {} }: Memory) => ({
  people: listOf(people, {
    numbers: ['mentions', 'meetings', 'fulfillment_rate', 'salience', 'avoidance_count'],
    lists: ['aliases'],
  }),
  topics: listOf(topics, { numbers: ['count', 'decision_count', 'reversed_decisions', 'open_commitments', 'avoided_by_count'] })
    .filter(({ name }) => name),
  threads: listOf(threads, { numbers: ['meetings'] }),
  digest,
  portrait: inForm(portrait, { numbers: FIGURES }),
});
