import { asText, FIRST_API, read, ServiceError } from '../../net';
import type { Recording } from './recording';
import { recordings } from './recordings';

/** Reads a recording from the service and updates all places that show it. */
export async function readRecording(id: string): Promise<Recording> {
  const moment = recordings.moment();
  const recording = await read<Recording>(FIRST_API.record(id), { anew: true });
  if (asText(recording.id) !== id) throw new ServiceError('', 0);
  return recordings.put(recording, moment);
}

/** `readRecording` for background work: a failure changes nothing. */
export async function refreshRecording(id: string): Promise<void> {
  await readRecording(id).catch(() => undefined);
}
