import { App, isArchivedTranslation, recordings, type Recording } from '../core';
import { browse, paint } from './list-screen';

/**
 * Adds a recording that was made just now to the list. Older ones are listed already, or come with their page. False for
 * recordings that the list never shows.
 */
export function listNew(record: Recording): boolean {
  if (isArchivedTranslation(record)) return false;
  // Should the service's list fail now, the one held is laid over this again: it must have the new one too.
  if (browse.addNew(record)) App.records = [record, ...App.records.filter(({ id }) => id !== record.id)];
  paint();
  return true;
}

/** Reads one recording again and puts it into the list; false when there is none to show. */
export const refreshRecord = (id: string): Promise<boolean> => recordings.read(id).then(listNew, () => false);
