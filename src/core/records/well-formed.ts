import { asText } from '../../net/list-of';
import { withoutNulls } from '../../shell/without-nulls';
import type { Recording } from './recording';

// Corrects the types of a recording's fields, so that one odd field never keeps a recording from being shown.

const LISTS = ['segments', 'decisions', 'todos', 'people', 'topics', 'tags'] as const;

function makeTexts<Entry extends object>(entry: Entry, names: (keyof Entry)[]): void {
  for (const name of names) {
    const value: unknown = entry[name];
    if (value !== undefined && typeof value !== 'string') entry[name] = asText(value) as Entry[typeof name];
  }
}

/** Corrects a recording in place and returns it. */
export function wellFormed(recording: Recording): Recording {
  // Recordings from caches and outside scripts may still have nulls.
  withoutNulls(recording);
  makeTexts(recording, ['id', 'title', 'summary', 'transcript', 'transcript_preview']);
  if (typeof recording.metadata !== 'object') delete recording.metadata;
  for (const name of LISTS) if (!Array.isArray(recording[name])) delete recording[name];
  for (const name of ['decisions', 'people', 'topics', 'tags'] as const) {
    if (recording[name]?.includes(null!)) recording[name] = recording[name].filter((entry) => entry !== null);
  }
  const { segments = [], todos = [] } = recording;
  // Segments are addressed by their index, so none may be removed.
  segments.forEach((segment, place) => {
    segment = segments[place] ??= { text: '' };
    makeTexts(segment, ['text', 'speaker', 'trans', 'time']);
    segment.text ??= '';
  });
  todos.forEach((todo, place) => {
    todo = todos[place] ??= '';
    if (typeof todo === 'object') makeTexts(todo, ['title', 'task', 'owner', 'due']);
  });
  return recording;
}
