import { asText, inForm } from '../../net/list-of';
import { withoutNulls } from '../../shell/without-nulls';
import type { Recording, RecordTodo } from './recording';

// Corrects the types of a recording's fields, so that one odd field never keeps a recording from being shown.

/** Corrects a recording in place and returns it. */
export function wellFormed(recording: Recording): Recording {
  // Recordings from caches and outside scripts may still have nulls.
  withoutNulls(recording);
  inForm(recording, {
    texts: ['id', 'title', 'summary', 'transcript', 'transcript_preview'],
    numbers: ['duration_sec'],
    lists: ['segments'],
  });
  if (typeof recording.metadata !== 'object') delete recording.metadata;
  inForm(recording.metadata ?? {}, { lists: ['marks'], numbers: ['eta_sec'] });
  correctMinutes(recording);
  correctMinutes(recording.metadata ?? {});
  let hasBegun = false;
  recording.segments?.forEach((entry, place, segments) => {
    const segment = (segments[place] = objectOf(entry, 'text'));
    inForm(segment, { texts: ['text', 'speaker', 'trans', 'time'], numbers: ['start_sec', 'end_sec'] });
    segment.text ??= '';
    // After a sentence with a later start, 0 means that the service knows none.
    if (hasBegun && !segment.start_sec) delete segment.start_sec;
    hasBegun ||= Boolean(segment.start_sec);
  });
  return recording;
}

/** The service may send texts in place of segments and todos. They are addressed by their index, so none may be removed. */
const objectOf = <Entry extends object>(entry: Entry, name: keyof Entry): Entry =>
  typeof entry === 'object' && entry ? entry : ({ [name]: asText(entry) } as Entry);

const TEXTS = ['decisions', 'people', 'topics', 'tags'] as const;

/** The service may also send objects in place of texts. */
function correctMinutes(minutes: Pick<Recording, (typeof TEXTS)[number] | 'todos'>): void {
  inForm(minutes, { lists: [...TEXTS, 'todos'] });
  for (const name of TEXTS) {
    if (minutes[name]?.some((entry) => !entry || typeof entry !== 'string')) minutes[name] = minutes[name].map(textIn).filter(Boolean);
  }
  minutes.todos?.forEach((entry, place, todos) => {
    const todo: RecordTodo & { task?: string } = (todos[place] = objectOf(entry, 'title'));
    inForm(todo, { texts: ['tid', 'title', 'task', 'owner', 'due'] });
    todo.title ||= todo.task ?? '';
  });
}

function textIn(entry: unknown): string {
  const { title, name, label } = (entry ?? {}) as { [field: string]: unknown };
  return asText(title || name || label || entry);
}
