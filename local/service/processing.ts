/*
 * Works out what the API shows of a recording by holding back the parts of its finished data that
 * aren't due yet. Nothing is stored: each call starts again from the upload time.
 */
import type { Recording } from '../../src/core/records/recording';
import type { StoredRecord } from './store';

/**
 * The present state of a recording: accepted, transcribed, summarised, or enriched. It follows from the time since the
 * upload, so that a restart of the service doesn't change it.
 */
export function progressOf({ final, since, outcome, generateSummary }: StoredRecord, stepMs: number, now = Date.now()): Recording {
  // Returns the stored object itself, so changes to it reach the store.
  if (since === undefined) return final;
  // With steps of 3000 ms, 7000 ms give step 2: the summary is there, the mind map isn't. A stuck
  // recording stays at 0.
  const step = outcome === 'stuck' ? 0 : Math.floor((now - since) / stepMs);
  const { transcript, segments, summary, decisions, todos, people, topics, tags, metadata, ...rest } = final;
  const { mindmap, summary_source, ...before } = metadata ?? {};
  if (step < 1) {
    // The estimate covers all three steps and doesn't count down.
    const waiting = { asr_pending: true, eta_sec: Math.ceil((3 * stepMs) / 1000) };
    return { ...rest, status: 'transcribing', enrichment_status: 'processing', metadata: { ...before, ...waiting } };
  }
  if (outcome === 'failed') return { ...rest, status: 'done', enrichment_status: 'none', metadata: { ...before, asr_failed: true } };
  if (generateSummary === false) return { ...rest, status: 'done', enrichment_status: 'none', transcript, segments, metadata: before };
  if (step < 2) return { ...rest, status: 'summarizing', enrichment_status: 'processing', transcript, segments, metadata: before };
  if (step < 3) {
    const minutes = { summary, decisions, todos, people, topics, tags };
    const shown = { ...rest, transcript, segments, ...minutes, metadata: { ...before, summary_source } };
    return { ...shown, status: 'done', enrichment_status: 'processing' };
  }
  return { ...final, metadata: { ...before, summary_source, mindmap } };
}
