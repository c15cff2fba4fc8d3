import { isArchivedTranslation, type Record } from '../core';
import { API } from '../net';
import { browse, currentList, paint } from './list-screen';
import { readData } from './read-data';

/** Reads one recording again and puts it into the list; false when there is none to show. */
export async function refreshRecord(id: string): Promise<boolean> {
  const data = await readData<Record>(API.record(id));
  if (!data?.id || isArchivedTranslation(data)) return false;
  if (!browse.replace(data)) browse.addFirst(data);
  currentList()?.replace(data);
  paint();
  return true;
}
