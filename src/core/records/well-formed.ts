import { asText, withoutNulls } from '../../net/list-of';
import type { Recording, TranscriptSegment } from './recording';

// Services write null for what they don't have, and older recordings have fields of other kinds. Here they become what
// every screen reads: absent fields are absent, and lists are lists.

const LISTS = ['segments', 'decisions', 'todos', 'people', 'topics', 'tags'] as const;
const TEXTS = ['title', 'summary', 'transcript', 'transcript_preview'] as const;
const SEGMENT_TEXTS = ['speaker', 'time', 'trans'] as const;

const holdsNothing = (value: unknown) => value === null;
const isText = (value: unknown) => value === undefined || typeof value === 'string';
const isSegment = (segment: TranscriptSegment) => typeof segment.text === 'string' && SEGMENT_TEXTS.every((name) => isText(segment[name]));
const isOdd = (recording: Recording) =>
  Object.values(recording).some(holdsNothing)
  || (recording.metadata !== undefined && (typeof recording.metadata !== 'object' || Object.values(recording.metadata).some(holdsNothing)))
  || LISTS.some((name) => recording[name] !== undefined && (!Array.isArray(recording[name]) || recording[name].some(holdsNothing)))
  || !TEXTS.every((name) => isText(recording[name]))
  || recording.segments?.some((segment) => !isSegment(segment));

function withTexts<Name extends string>(value: { [name in Name]?: string }, names: readonly Name[]): void {
  for (const name of names) if (!isText(value[name])) value[name] = asText(value[name]);
}

/** The same object when there is nothing to mend. */
export function wellFormed(recording: Recording): Recording {
  if (!isOdd(recording)) return recording;
  const mended = withoutNulls(recording);
  if (typeof mended.metadata === 'object') mended.metadata = withoutNulls(mended.metadata);
  else delete mended.metadata;
  withTexts(mended, TEXTS);
  for (const name of LISTS) if (!Array.isArray(mended[name])) delete mended[name];
  for (const name of ['decisions', 'people', 'topics', 'tags'] as const) if (mended[name]) mended[name] = mended[name].filter((entry) => !holdsNothing(entry));
  // These are known by their places.
  mended.segments &&= mended.segments.map((sent) => {
    const segment = { ...sent, text: asText(sent?.text) };
    withTexts(segment, SEGMENT_TEXTS);
    return segment;
  });
  mended.todos &&= mended.todos.map((todo) => todo ?? '');
  return mended;
}
