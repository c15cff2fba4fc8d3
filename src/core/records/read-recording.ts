import { FIRST_API, read, ServiceError } from '../../net';
import type { Recording } from './recording';
import { recordings } from './recordings';

/** Reads what the service knows of a recording now, opened or not: every place that shows it has the news. */
export async function readRecording(id: string): Promise<Recording> {
  const moment = recordings.moment();
  const recording = await read<Recording>(FIRST_API.record(id), { anew: true });
  if (recording.id !== id) throw new ServiceError('', 0);
  return recordings.put(recording, moment);
}

/** The same for whoever works in the background: what can't be read now stays as it is. */
export async function refreshRecording(id: string): Promise<void> {
  await readRecording(id).catch(() => undefined);
}
