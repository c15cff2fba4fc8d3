import { open, type StoredNotes } from './sound-on-disk';

// A stored recording belongs to the page that records or still sends it. What no page owns was left behind: it is taken
// up once, by any page.

/** Without locks, an owner notes so often that it still cares for its recording, also in a pause. */
export const BEAT_MS = 30_000;
/** One that has been silent for so long counts as gone. */
const SILENT_MS = 4 * BEAT_MS;

/** Older phones, and pages without https, have no locks. */
const hasLocks = () => Boolean(navigator.locks);
const lockOf = (id: string) => `kx-recording-${id}`;

/** Without locks, what this page owns. */
const own = new Set<string>();

export interface Ownership {
  /** Another page may still be at it. */
  begun: Promise<void>;
  end: () => void;
}

/** Makes a recording this page's until `end` is called or the page is gone. `beat` notes the time with it. */
export function ownRecording(id: string, beat: () => void): Ownership {
  if (!hasLocks()) {
    own.add(id);
    const timer = setInterval(beat, BEAT_MS);
    return {
      begun: Promise.resolve(),
      end() {
        clearInterval(timer);
        own.delete(id);
      },
    };
  }
  let end!: () => void;
  const ended = new Promise<void>((resolve) => (end = resolve));
  const begun = new Promise<void>((resolve) => {
    void navigator.locks.request(lockOf(id), () => {
      resolve();
      return ended;
    });
  });
  return { begun, end };
}

/** Owns it while `take` runs, if nobody else does. */
export async function ifNobodyOwns(id: string, take: () => Promise<void>): Promise<void> {
  if (hasLocks()) return navigator.locks.request(lockOf(id), { ifAvailable: true }, (lock) => (lock ? take() : undefined));
  const notes = await (await open()).get('recordings', id);
  // The phone's clock may have been set back since.
  if (own.has(id) || Math.abs(Date.now() - (notes?.savedAt ?? 0)) <= SILENT_MS) return;
  own.add(id);
  await take().finally(() => own.delete(id));
}

/**
 * The upload key of what was left behind. Without locks, the page of a running recording may only sleep: what is said
 * after it wakes must not be taken for the same recording, neither when it sends that nor when it is killed then. Pages
 * that take up the same have the same key for it.
 */
export function keyOf({ clientRef, savedAt = 0, hasEnded }: StoredNotes): string {
  return hasLocks() || hasEnded ? clientRef : savedAt.toString(36) + clientRef.slice(8);
}
