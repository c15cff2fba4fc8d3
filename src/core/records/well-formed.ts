import { inForm } from '../../net/list-of';
import { withoutNulls } from '../../shell/without-nulls';
import type { Recording } from './recording';

// Corrects the types of a recording's fields, so that one odd field never keeps a recording from being shown.

/** Corrects a recording in place and returns it. */
export function wellFormed(recording: Recording): Recording {
  // Recordings from caches and outside scripts may still have nulls.
  withoutNulls(recording);
  inForm(recording, {
    texts: ['id', 'title', 'summary', 'transcript', 'transcript_preview'],
    numbers: ['duration_sec'],
    lists: ['segments', 'decisions', 'todos', 'people', 'topics', 'tags'],
  });
  if (typeof recording.metadata !== 'object') delete recording.metadata;
  inForm(recording.metadata ?? {}, { lists: ['decisions', 'todos', 'people', 'topics', 'marks'], numbers: ['eta_sec'] });
  for (const name of ['decisions', 'people', 'topics', 'tags'] as const) {
    if (recording[name]?.includes(null!)) recording[name] = recording[name].filter((entry) => entry !== null);
  }
  const { segments = [], todos = [] } = recording;
  // Segments are addressed by their index, so none may be removed.
  segments.forEach((segment, place) => {
    segment = segments[place] ??= { text: '' };
    inForm(segment, { texts: ['text', 'speaker', 'trans', 'time'], numbers: ['start_sec', 'end_sec'] });
    segment.text ??= '';
  });
  todos.forEach((todo, place) => {
    todo = todos[place] ??= '';
    if (typeof todo === 'object') inForm(todo, { texts: ['tid', 'title', 'task', 'owner', 'due'] });
  });
  return recording;
}
