import { open, type StoredNotes } from './sound-on-disk';

// A stored recording belongs to the page that records or uploads it. One without an owner was left by an ended page: any
// open page may take it over, but only one.

/** Without the Web Locks API, the owning page stores a timestamp this often, also during a pause. */
export const BEAT_MS = 30_000;
/** A page counts as ended when its timestamp is older than this. */
const SILENT_MS = 4 * BEAT_MS;

/** Older phones, and pages without https, have no Web Locks API. */
const hasLocks = () => Boolean(navigator.locks);
const lockOf = (id: string) => `kx-recording-${id}`;

/** The recordings that this page owns, where there are no locks. */
const owned = new Set<string>();

export interface Ownership {
  /** Resolves once no other page owns the recording. */
  acquired: Promise<void>;
  end: () => void;
}

/** Makes this page the owner of a recording until `end` is called or the page ends. `beat` stores the timestamp. */
export function ownRecording(id: string, beat: () => void): Ownership {
  if (!hasLocks()) {
    owned.add(id);
    const timer = setInterval(beat, BEAT_MS);
    return {
      acquired: Promise.resolve(),
      end() {
        clearInterval(timer);
        owned.delete(id);
      },
    };
  }
  let end!: () => void;
  const ended = new Promise<void>((resolve) => (end = resolve));
  const acquired = new Promise<void>((resolve) => {
    void navigator.locks.request(lockOf(id), () => {
      resolve();
      return ended;
    });
  });
  return { acquired, end };
}

/** Owns the recording while `take` runs; does nothing when another page owns it. */
export async function ifUnowned(id: string, take: () => Promise<void>): Promise<void> {
  if (hasLocks()) return navigator.locks.request(lockOf(id), { ifAvailable: true }, (lock) => (lock ? take() : undefined));
  const notes = await (await open()).get('recordings', id);
  // The difference may be negative, when the phone's clock was set back.
  if (owned.has(id) || Math.abs(Date.now() - (notes?.savedAt ?? 0)) <= SILENT_MS) return;
  owned.add(id);
  await take().finally(() => owned.delete(id));
}

/**
 * The upload key for a recording that was left behind. Without locks, its page may only be suspended, and go on recording
 * later. That longer recording must not count as a repeated upload of this part, hence the different key. It depends only
 * on stored data, so that all pages compute the same one.
 */
export function uploadKeyOf({ clientRef, savedAt = 0, hasEnded }: StoredNotes): string {
  return hasLocks() || hasEnded ? clientRef : savedAt.toString(36) + clientRef.slice(8);
}
