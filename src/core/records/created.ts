import { parseTime } from '../text/format';
import type { Recording } from './recording';

/** Parsed dates. Parsing is slow, and each redraw needs thousands of them. */
const times = new WeakMap<Recording, number>();

/** Creation time of a recording in ms; 0 when unknown. */
export function timeOf(recording: Recording): number {
  let time = times.get(recording);
  if (time === undefined) {
    time = parseTime(recording.created_at)?.getTime() ?? 0;
    times.set(recording, time);
  }
  return time;
}
