import { FIRST_API, read, ServiceError, whenUserLeaves } from '../../net';
import type { Recording } from './recording';
import { recordings } from './recordings';

let users = 0;
whenUserLeaves(() => users++);

/** Reads what the service knows of a recording now, opened or not: every place that shows it has the news. */
export async function readRecording(id: string): Promise<Recording> {
  const reader = users;
  const moment = recordings.moment();
  const recording = await read<Recording>(FIRST_API.record(id), { anew: true });
  // Nothing of a user is left for the next one.
  if (recording.id !== id || reader !== users) throw new ServiceError('', 0);
  return recordings.put(recording, moment);
}

/** The same for whoever works in the background: what can't be read now stays as it is. */
export async function refreshRecording(id: string): Promise<void> {
  await readRecording(id).catch(() => undefined);
}
