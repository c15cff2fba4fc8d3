import type { PersonStat, TopicStat } from '../../assistant';
import { API, read } from '../../net';
import type { Pattern } from '../pattern';

export interface Digest {
  digest_html?: string;
  patterns?: Pattern[];
  coach_advice?: string[];
  fallback_used?: boolean;
}

export interface Portrait {
  fulfillment_rate?: number;
  completion_rate?: number;
  l2_pass_rate?: number;
  l2_total?: number;
  l2_approved?: number;
  l2_rejected?: number;
  avg_todos_per_meeting?: number;
  total_meetings?: number;
  total_decisions?: number;
  fulfilled_commitments?: number;
  pending_commitments?: number;
  overdue_commitments?: number;
  abandoned_commitments?: number;
  reversed_count?: number;
  decision_reversal_rate?: number;
  decision_position?: string | { sample?: number; early_pct?: number; middle_pct?: number; late_pct?: number };
}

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
  const ask = <Data extends object>(address: string) => read<Data>(address, { signal }).catch(() => undefined);
  const [people, topics, threads, digest, portrait] = await Promise.all([
    ask<{ people?: PersonStat[] }>(API.aggPeople),
    ask<{ topics?: TopicStat[] }>(API.aggTopics),
    ask<{ threads?: Thread[] }>(API.aggThreads),
    ask<Digest>(anew ? API.aggDigestAnew : API.aggDigest),
    ask<Portrait>(API.aggPortrait),
  ]);
  return {
    people: people && (people.people ?? []),
    topics: topics && (topics.topics ?? []),
    threads: threads && (threads.threads ?? []),
    digest,
    portrait,
  };
}

export const percentOf = (rate: unknown): number => Math.min(100, Math.max(0, Math.round(Number(rate) || 0)));
