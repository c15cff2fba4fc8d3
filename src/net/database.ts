import { openDB, type DBSchema, type IDBPDatabase } from 'idb';
import { within } from './within';

/** A disk that doesn't answer for so long is taken for one that refuses. */
export const DISK_MS = 5000;

/** Opens a database once for all who ask; one that was lost or refused is opened anew by the next. */
export function databaseOf<Schema extends DBSchema>(name: string, upgrade: (db: IDBPDatabase<Schema>) => void): () => Promise<IDBPDatabase<Schema>> {
  let database: Promise<IDBPDatabase<Schema>> | null = null;
  const forget = () => {
    database = null;
  };
  // A browser that denies the page its stores throws at once.
  const opening = async () => openDB<Schema>(name, 1, { upgrade, terminated: forget });
  return () => (database ??= within(DISK_MS, opening(), `${name} does not open`).catch((error) => {
    forget();
    throw error;
  }));
}
