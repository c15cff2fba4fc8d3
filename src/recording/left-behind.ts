import { BEAT_MS, isRunningHere, lockOf, open, readWhatIsLeft, remove, type StoredNotes } from './stored-sound';

// What the pages of ended recordings have left on the disk.

/** Without locks, a page that has been silent for so long counts as gone. */
const SILENT_MS = 4 * BEAT_MS;

/** Without locks, what this page has taken and not yet stored elsewhere. */
const taking = new Set<string>();

async function whenNobodyOwns(id: string, take: () => Promise<void>): Promise<void> {
  if (navigator.locks) return navigator.locks.request(lockOf(id), { ifAvailable: true }, (lock) => (lock ? take() : undefined));
  const notes = await (await open()).get('recordings', id);
  // The phone's clock may have been set back since.
  if (isRunningHere(id) || taking.has(id) || Math.abs(Date.now() - (notes?.savedAt ?? 0)) <= SILENT_MS) return;
  taking.add(id);
  await take().finally(() => taking.delete(id));
}

/**
 * The upload key of what was left behind. Without locks, the page of a running recording may only sleep: what is said
 * after it wakes must not be taken for the same recording, neither when it sends that nor when it is killed then. Pages
 * that take up the same have the same key for it.
 */
export function keyOf({ clientRef, savedAt = 0, hasEnded }: StoredNotes): string {
  return navigator.locks || hasEnded ? clientRef : savedAt.toString(36) + clientRef.slice(8);
}

export interface LeftBehind {
  notes: StoredNotes;
  sound: Blob;
  seconds: number;
  /** How much of it can't be read any more. */
  lostSeconds: number;
}

/** Nothing when it couldn't be played. */
function begunAnew(parts: Blob[], { beginning }: StoredNotes): BlobPart[] {
  return beginning && parts.length > 0 ? [beginning, ...parts] : [];
}

/**
 * Gives every recording whose page is gone to `take`, which calls `done` once it is safe elsewhere: then it is deleted
 * here. One that still runs in another open page, or that was given away before, is left alone. Resolves to how many
 * were taken.
 */
export async function takeLeftBehind(smallest: number, take: (found: LeftBehind, done: () => void) => Promise<boolean>): Promise<number> {
  const recover = async (id: string, given: () => void) => {
    const notes = await (await open()).get('recordings', id);
    if (!notes) return;
    const { readable, lost } = await readWhatIsLeft(id);
    const parts = readable.map((slice) => slice.sound);
    const sound = new Blob(lost[0]?.from === 0 ? begunAnew(parts, notes) : parts, { type: notes.mimeType });
    // Too little was read, not recorded: it stays.
    if (sound.size < smallest && lost.length > 0) return;
    if (sound.size >= smallest) {
      await new Promise<void>((done) => {
        void take({ notes, sound, seconds: readable.at(-1)?.seconds ?? 0, lostSeconds: lost.reduce((sum, { seconds }) => sum + seconds, 0) }, done).then((isTaken) => isTaken && given());
      });
    }
    await remove(id);
  };
  let count = 0;
  const ids = await (await open()).getAllKeys('recordings');
  const asked = ids.map((id) => new Promise<void>((resolve) => {
    const given = () => {
      count++;
      resolve();
    };
    // One that can't be read must not keep the others.
    whenNobodyOwns(id, () => recover(id, given)).catch(reportError).finally(resolve);
  }));
  await Promise.all(asked);
  return count;
}
