import { openDB, type DBSchema, type IDBPDatabase } from 'idb';
import { within } from './within';

/** Time limit for opening a database: a disk that stays silent counts as a refusal. */
export const DISK_MS = 5000;

/** Opens a database once and shares the connection. After a refusal or a lost connection, the next call opens it again. */
export function databaseOf<Schema extends DBSchema>(
  name: string,
  upgrade: (db: IDBPDatabase<Schema>) => void,
): () => Promise<IDBPDatabase<Schema>> {
  let database: Promise<IDBPDatabase<Schema>> | null = null;
  const forget = () => {
    database = null;
  };
  // `openDB` throws synchronously where the browser denies storage.
  const opening = async () => openDB<Schema>(name, 1, { upgrade, terminated: forget });
  return () =>
    (database ??= within(DISK_MS, opening(), `${name} does not open`).catch((error) => {
      forget();
      throw error;
    }));
}
