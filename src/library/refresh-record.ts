import { isArchivedTranslation, type Recording } from '../core';
import { API, read } from '../net';
import { browse, currentList, paint } from './list-screen';

/** Puts a newer state of a recording, or a new one, into the list. */
export function showRecord(record: Recording): void {
  if (!browse.replace(record)) browse.addFirst(record);
  currentList()?.replace(record);
  paint();
}

/** Reads one recording again and puts it into the list; false when there is none to show. */
export async function refreshRecord(id: string): Promise<boolean> {
  const data = await read<Recording>(API.record(id)).catch(() => undefined);
  if (!data?.id || isArchivedTranslation(data)) return false;
  showRecord(data);
  return true;
}
