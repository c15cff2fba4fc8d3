// A recording as the service returns it. Any field may be missing; list items have fewer fields than single reads.

export interface Recording {
  id: string;
  title?: string;
  created_at?: string | number;
  updated_at?: string | number;
  duration_sec?: number;
  /** "processing", "transcribing" and "summarizing" mean that the service is still working. */
  status?: string;
  /** Kind of conversation, as recognised by the service. */
  record_type?: string;
  /** Present only on a single read. */
  enrichment_status?: 'done' | 'processing' | 'failed' | 'none';
  language?: string;
  transcript?: string;
  transcript_preview?: string;
  segments?: TranscriptSegment[];
  summary?: string;
  decisions?: string[];
  todos?: RecordTodo[];
  people?: string[];
  topics?: string[];
  tags?: string[];
  speakers?: number | unknown[];
  source_app?: string;
  metadata?: RecordMetadata;
}

export interface TranscriptSegment {
  speaker?: string;
  text: string;
  start_sec?: number;
  end_sec?: number;
  time?: string;
  /** Translated text and speaker; only in archived translations. */
  trans?: string;
  dir?: string;
}

export interface RecordTodo {
  tid?: string;
  title: string;
  owner?: string;
  due?: string;
  risk_level?: 'L0' | 'L1' | 'L2';
}

export interface MindNode {
  label: string;
  children?: MindNode[];
}

export interface RelatedRecord {
  id: string;
  title?: string;
  score?: number;
  note?: string;
}

export interface RecordMetadata {
  /** "conversation" and "listen" are archived translations, which aren't listed. */
  source?: string;
  source_app?: string;
  import_source_kind?: string;
  import_id?: string;
  client_ref?: string;
  /** By the phone's clock. Absent when the upload came right after the recording. */
  recorded_at?: string;
  /** The shell's id of the recording. */
  client_session_id?: string;
  pinned?: boolean;
  marks?: (number | { t?: number; start_sec?: number })[];
  speaker_names?: { [label: string]: string };
  segment_speaker_overrides?: { [index: string]: string };
  diarization?: { source?: string; speakers?: number; talk_time?: { [label: string]: number } };
  speakers?: number | unknown[];
  decisions?: string[];
  todos?: RecordTodo[];
  todo_status?: { [index: string]: 'open' | 'done' | 'snoozed' | 'canceled' | 'deleted' };
  people?: string[];
  topics?: string[];
  mindmap?: { root?: MindNode };
  /** Present when the audio is stored and can be played. */
  audio_path?: string;
  audio_url?: string;
  related_records?: RelatedRecord[];
  user_links?: RelatedRecord[];
  user_note?: string;
  view_lang?: string;
  translations?: { [language: string]: unknown };
  template?: string;
  summary_source?: string;
  asr_pending?: boolean;
  asr_failed?: boolean;
  asr_failure_reason?: string;
  capture_integrity?: string;
  asr_quality?: { level?: string };
  pipeline_failed?: boolean;
  summary_failed?: boolean;
  enrichment_status?: string;
  eta_sec?: number;
  action_ledger?: { [key: string]: { status?: string; label?: string } };
  lang_pair?: string;
  translate_session_id?: string;
}
