import type { Recording } from './recording';

/** Reading a date takes long, and each redraw asks for those of thousands of recordings. */
const times = new WeakMap<Recording, number>();

/** When a recording was made, in ms; 0 when unknown. */
export function timeOf(recording: Recording): number {
  let time = times.get(recording);
  if (time === undefined) {
    const { created_at } = recording;
    time = (typeof created_at === 'string' ? Date.parse(created_at) : Number(created_at)) || 0;
    times.set(recording, time);
  }
  return time;
}
