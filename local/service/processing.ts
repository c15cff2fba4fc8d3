import type { Recording } from '../../src/core/records/recording';
import type { StoredRecord } from './store';

/**
 * A recording as the service shows it at a moment: accepted, then transcribed, then summarised, then enriched. The
 * state follows from the time since the upload, so it survives a restart of the service.
 */
export function progressOf({ final, since, outcome, generateSummary }: StoredRecord, stepMs: number, now = Date.now()): Recording {
  if (since === undefined) return final;
  const step = outcome === 'stuck' ? 0 : Math.floor((now - since) / stepMs);
  const { transcript, segments, summary, decisions, todos, people, topics, tags, metadata, ...rest } = final;
  const { mindmap, summary_source, ...before } = metadata ?? {};
  if (step < 1) {
    return { ...rest, status: 'transcribing', enrichment_status: 'processing', metadata: { ...before, asr_pending: true, eta_sec: Math.ceil((3 * stepMs) / 1000) } };
  }
  if (outcome === 'failed') return { ...rest, status: 'done', enrichment_status: 'none', metadata: { ...before, asr_failed: true } };
  if (generateSummary === false) return { ...rest, status: 'done', enrichment_status: 'none', transcript, segments, metadata: before };
  if (step < 2) return { ...rest, status: 'summarizing', enrichment_status: 'processing', transcript, segments, metadata: before };
  if (step < 3) {
    return { ...rest, status: 'done', enrichment_status: 'processing', transcript, segments, summary, decisions, todos, people, topics, tags, metadata: { ...before, summary_source } };
  }
  return { ...final, metadata: { ...before, summary_source, mindmap } };
}
