import { App, isArchivedTranslation, recordings, type Recording } from '../core';
import { FIRST_API, read } from '../net';
import { browse, paint } from './list-screen';

/** Puts a newer state of a recording, or a new one, into the list. */
export function showRecord(record: Recording): void {
  const known = recordings.put(record);
  // Should the service's list fail now, the one held is laid over this again: it must have the new one too.
  if (browse.addNew(known)) App.records = [known, ...App.records.filter(({ id }) => id !== known.id)];
  paint();
}

/** Reads one recording again and puts it into the list; false when there is none to show. */
export async function refreshRecord(id: string): Promise<boolean> {
  const asked = browse;
  const record = await read<Recording>(FIRST_API.record(id)).catch(() => undefined);
  // Another list by now: its user has left.
  if (asked !== browse || !record?.id || isArchivedTranslation(record)) return false;
  showRecord(record);
  return true;
}
