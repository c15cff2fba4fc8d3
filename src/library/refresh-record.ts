import { App, isArchivedTranslation, recordings, type Recording } from '../core';
import { browse, paint } from './list-screen';

/**
 * Adds a recording to the list that was made just now, or couldn't be deleted. Others are listed already, or come with their
 * page. False for recordings that the list never shows.
 */
export function listNew(record: Recording): boolean {
  if (isArchivedTranslation(record)) return false;
  // If the next read of the list fails, `App.records` is merged again and must contain the new recording.
  if (browse.addNew(record)) App.records = [record, ...App.records.filter(({ id }) => id !== record.id)];
  paint();
  return true;
}

/** Reads one recording again and adds it to the list. False if there is nothing to show. */
export const refreshRecord = (id: string): Promise<boolean> => recordings.read(id).then(listNew, () => false);
