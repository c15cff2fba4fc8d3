import type { Recording } from './recording';

/** Parsed dates. Parsing is slow, and each redraw needs thousands of them. */
const times = new WeakMap<Recording, number>();

/** Creation time of a recording in ms; 0 when unknown. */
export function timeOf(recording: Recording): number {
  let time = times.get(recording);
  if (time === undefined) {
    const { created_at } = recording;
    time = (typeof created_at === 'string' ? Date.parse(created_at) : Number(created_at)) || 0;
    times.set(recording, time);
  }
  return time;
}
