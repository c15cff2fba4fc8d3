import { parseTime } from '../text/format';
import type { Recording } from './recording';

/** Parsed dates. Parsing is slow, and each redraw needs thousands of them. */
const times = new WeakMap<object, number>();

/** Creation time of a recording or of a saved translation in ms; 0 when unknown. */
export function timeOf(recording: Pick<Recording, 'created_at'>): number {
  let time = times.get(recording);
  if (time === undefined) {
    time = parseTime(recording.created_at)?.getTime() ?? 0;
    times.set(recording, time);
  }
  return time;
}
