import { withLock } from '../../net/lock';
import { joined, lockOf, open, readSlices, remove, type StoredNotes } from './sound-on-disk';

export interface LeftBehind {
  notes: StoredNotes;
  sound: Blob;
  seconds: number;
  /** The length of the parts that can't be read any more. */
  lostSeconds: number;
}

/** Calls `done` once the sound is stored elsewhere. Resolves to true when the user should be told of the recording. */
type Take = (found: LeftBehind, done: () => void) => Promise<boolean>;

/**
 * Passes each recording of an ended page to `take`, and deletes it here once `take` has stored it elsewhere. Resolves to
 * the number of recordings to tell the user of.
 */
export async function takeLeftBehind(smallest: number, take: Take): Promise<number> {
  const ids = await (await open()).getAllKeys('recordings');
  const taken = await Promise.all(ids.map((id) => new Promise<boolean>((answer) => {
    const takeUp = async () => {
      const found = await read(id);
      if (!found) return;
      if (found.sound.size >= smallest) await new Promise<void>((done, fail) => void take(found, done).then(answer, fail));
      // The recording may be longer than its readable part: it stays.
      else if (found.lostSeconds > 0) return;
      await remove(id);
    };
    // One unreadable recording must not hold up the others.
    withLock(lockOf(id), (isFree) => (isFree ? takeUp() : undefined), { ifAvailable: true })
      .catch(reportError)
      .finally(() => answer(false));
  })));
  return taken.filter((isTaken) => isTaken).length;
}

async function read(id: string): Promise<LeftBehind | undefined> {
  const notes = await (await open()).get('recordings', id);
  if (!notes) return undefined;
  const { readable, lost } = await readSlices(id);
  return {
    notes,
    sound: await joined(readable, notes),
    seconds: readable.at(-1)?.seconds ?? 0,
    lostSeconds: lost.reduce((sum, { seconds }) => sum + seconds, 0),
  };
}
