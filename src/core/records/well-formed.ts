import { asText } from '../../net/list-of';
import { withoutNulls } from '../../net/without-nulls';
import type { Recording } from './recording';

// Nobody may be kept from a recording by one odd field: its lists become lists, its titles, names and words texts.

const LISTS = ['segments', 'decisions', 'todos', 'people', 'topics', 'tags'] as const;

function makeTexts<Entry extends object>(entry: Entry, names: (keyof Entry)[]): void {
  for (const name of names) {
    const value: unknown = entry[name];
    if (value !== undefined && typeof value !== 'string') entry[name] = asText(value) as Entry[typeof name];
  }
}

/** Puts a recording right, in place, and gives it back. */
export function wellFormed(recording: Recording): Recording {
  // A cache or a script outside may have brought it.
  withoutNulls(recording);
  makeTexts(recording, ['title', 'summary', 'transcript', 'transcript_preview']);
  if (typeof recording.metadata !== 'object') delete recording.metadata;
  for (const name of LISTS) if (!Array.isArray(recording[name])) delete recording[name];
  for (const name of ['decisions', 'people', 'topics', 'tags'] as const) {
    if (recording[name]?.includes(null!)) recording[name] = recording[name].filter((entry) => entry !== null);
  }
  const { segments = [], todos = [] } = recording;
  // These are known by their places.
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
