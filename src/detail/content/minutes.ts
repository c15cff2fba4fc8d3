import { hasMinutes, isProcessing, type Recording } from '../../core';
import { idInRecord } from '../../core/todos';

// Data of a recording's minutes, and the reason if it has none.

export type NoMinutes = 'pending' | 'no-audio' | 'no-transcript' | 'not-made';

/** The reason for missing minutes. Undefined if there are minutes. */
export function noMinutes(record: Recording): NoMinutes | undefined {
  if (hasMinutes(record)) return undefined;
  const { metadata = {} } = record;
  const hasText = Boolean(record.transcript?.trim());
  if (isProcessing(record)) return 'pending';
  const noSpeech = metadata.asr_failure_reason === 'no_valid_audio' || metadata.capture_integrity === 'insufficient';
  if (metadata.asr_failed === true && !hasText && noSpeech) return 'no-audio';
  return hasText ? 'not-made' : 'no-transcript';
}

export function hasAudio({ metadata }: Recording): boolean {
  return Boolean(metadata?.audio_path);
}

export interface TodoItem {
  id: string;
  title: string;
  owner: string;
  due: string;
}

export function todosOf(record: Recording): TodoItem[] {
  return (record.todos ?? []).map((todo, index) => ({
    id: idInRecord(record, todo, index),
    title: todo.title,
    owner: todo.owner?.trim() ?? '',
    due: todo.due === 'today' ? '今天' : todo.due ?? '',
  }));
}

export interface CitedSentence {
  text: string;
  /** The sentence follows a line break. */
  startsLine: boolean;
  /** The sentence is long enough to be found in the transcript. */
  traceable: boolean;
}

export function sentencesOf(summary: string): CitedSentence[] {
  return summary.split(/[\r\n]+/).flatMap((line, lineIndex) =>
    (line.match(/(?:[^。！？!?.]|\.(?!\s|$))+(?:[。！？!?]|\.(?=\s|$))?/g) ?? [])
      .filter((text) => text.trim())
      .map((text, index) => ({ text, startsLine: index === 0 && lineIndex > 0, traceable: text.trim().length > 6 })),
  );
}
