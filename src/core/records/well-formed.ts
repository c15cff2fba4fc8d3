import { withoutNulls } from '../../net/list-of';
import { tidy } from '../../net/tidy';
import type { Recording } from './recording';

// Services write null for what they don't have, and older recordings have fields of other kinds. Here they become what
// every screen reads: absent fields are absent, and lists are lists.

const LISTS = ['segments', 'decisions', 'todos', 'people', 'topics', 'tags'] as const;

const holdsNothing = (value: unknown) => value === null;
const isOdd = (recording: Recording) =>
  Object.values(recording).some(holdsNothing)
  || (recording.metadata !== undefined && (typeof recording.metadata !== 'object' || Object.values(recording.metadata).some(holdsNothing)))
  || LISTS.some((name) => recording[name] !== undefined && (!Array.isArray(recording[name]) || recording[name].some(holdsNothing)))
  || recording.segments?.some(({ text }) => text === undefined);

/** The same object when there is nothing to mend. */
export function wellFormed(recording: Recording): Recording {
  tidy(recording);
  if (!isOdd(recording)) return recording;
  const mended = withoutNulls(recording);
  if (typeof mended.metadata === 'object') mended.metadata = withoutNulls(mended.metadata);
  else delete mended.metadata;
  for (const name of LISTS) if (!Array.isArray(mended[name])) delete mended[name];
  for (const name of ['decisions', 'people', 'topics', 'tags'] as const) if (mended[name]) mended[name] = mended[name].filter((entry) => !holdsNothing(entry));
  // These are known by their places.
  mended.segments &&= mended.segments.map((sent) => ({ ...sent, text: sent?.text ?? '' }));
  mended.todos &&= mended.todos.map((todo) => todo ?? '');
  return mended;
}
