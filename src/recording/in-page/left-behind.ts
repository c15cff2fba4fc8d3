import { ifNobodyOwns } from './ownership';
import { joined, open, readWhatIsLeft, remove, type StoredNotes } from './sound-on-disk';

export interface LeftBehind {
  notes: StoredNotes;
  sound: Blob;
  seconds: number;
  /** How much of it can't be read any more. */
  lostSeconds: number;
}

/** `done` is to be called once it is safe elsewhere; resolves to whether the user is to hear of it. */
type Take = (found: LeftBehind, done: () => void) => Promise<boolean>;

/**
 * Gives every recording whose page is gone to `take`, and deletes it here once it is safe elsewhere. Resolves to how many
 * the user is to hear of.
 */
export async function takeLeftBehind(smallest: number, take: Take): Promise<number> {
  const ids = await (await open()).getAllKeys('recordings');
  const taken = await Promise.all(ids.map((id) => new Promise<boolean>((answer) => {
    const takeUp = async () => {
      const found = await read(id);
      if (!found) return;
      if (found.sound.size >= smallest) await new Promise<void>((done, fail) => void take(found, done).then(answer, fail));
      // Too little was read, not recorded: it stays.
      else if (found.lostSeconds > 0) return;
      await remove(id);
    };
    // One that can't be read must not keep the others.
    ifNobodyOwns(id, takeUp).catch(reportError).finally(() => answer(false));
  })));
  return taken.filter((isTaken) => isTaken).length;
}

async function read(id: string): Promise<LeftBehind | undefined> {
  const notes = await (await open()).get('recordings', id);
  if (!notes) return undefined;
  const { readable, lost } = await readWhatIsLeft(id);
  return {
    notes,
    sound: joined(readable, notes),
    seconds: readable.at(-1)?.seconds ?? 0,
    lostSeconds: lost.reduce((sum, { seconds }) => sum + seconds, 0),
  };
}
