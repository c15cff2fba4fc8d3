import { asText, FIRST_API, read, ServiceError } from '../../net';
import { App } from '../app';
import { emit } from '../events';
import { lastingOf, withListItem } from './list-item';
import { isProcessing } from './progress';
import type { Recording } from './recording';
import { withUnchanged } from './unchanged';
import { wellFormed } from './well-formed';

// The page's only copies of recordings, which all screens show. Replies of the service go through `put` or `putList`, accepted
// changes through `amend`. Lists hold ids.

const held = new Map<string, Recording>();
/** Recordings that were read in full, with the moment of the request, oldest first. */
const whole = new Map<string, number>();
/** Number of recordings kept in full. Older ones are reduced to list items, because the page may stay open for weeks. */
const MOST_WHOLE = 20;
/** Recordings deleted here. Replies to earlier requests may still contain them. */
const hidden = new Set<string>();
let changes = 0;

interface News {
  at: number;
  changed(recording: Recording): Partial<Recording>;
}

/** Latest single read of each recording and the changes since then. They are applied on top of replies to earlier requests. */
const news = new Map<string, News[]>();
const newsSince = (id: string, asked = -Infinity) => (news.get(id) ?? []).filter(({ at }) => at > asked);

export const recordings = {
  get: (id: string): Recording | undefined => (hidden.has(id) ? undefined : held.get(id)),

  /** True when the recording was read in full. */
  isRead: (id: string): boolean => whole.has(id) && recordings.get(id) !== undefined,

  /** The moment of the newest full read, which changes with each read. */
  readAt: (id: string): number | undefined => whole.get(id),

  /** True when the user has deleted the recording. */
  isHidden: (id: string | undefined): boolean => id !== undefined && hidden.has(id),

  all: (): Recording[] => [...held.values()].filter(({ id }) => !hidden.has(id)),

  /** A unique, rising number. Take one before a request and pass it with the reply, so that later changes aren't undone. */
  moment: (): number => changes++,

  /** Reads a recording from the service. */
  async read(id: string): Promise<Recording> {
    const moment = recordings.moment();
    const recording = await read<Recording>(FIRST_API.record(id), { anew: true });
    if (asText(recording.id) !== id) throw new ServiceError('', 0);
    return recordings.put(recording, moment);
  },

  /** `read` for background work: a failure changes nothing. */
  async refresh(id: string): Promise<void> {
    await recordings.read(id).catch(() => undefined);
  },

  /** Stores a full recording from the service, unless a later request has brought a newer one. Returns what is stored. */
  put(recording: Recording, asked = changes): Recording {
    const { id } = wellFormed(recording);
    const before = held.get(id);
    const isLate = asked < (whole.get(id) ?? -Infinity);
    // Requests may overtake each other: a finished recording is news for one in progress, which might never get its transcript.
    if (before && isLate && (isProcessing(recording) || !isProcessing(before))) return before;
    const answer = { ...withUnchanged(before, recording) };
    // A reply without metadata keeps the known sound, names and ticked todos, but its minutes may be no draft any more.
    if (before?.metadata) answer.metadata ??= { ...lastingOf(before.metadata), summary_source: undefined };
    // Only lists have a preview. Without it here, each list would change the recording, and each read change it back.
    if (answer.transcript) answer.transcript_preview ??= before?.transcript_preview;
    const later = newsSince(id, asked);
    news.set(id, [{ at: asked, changed: () => answer }, ...later]);
    whole.delete(id);
    whole.set(id, asked);
    forgetOldWords();
    change(later.reduce((now, { changed }) => ({ ...now, ...changed(now) }), answer));
    return held.get(id)!;
  },

  /** Stores list items from the service and returns the merged recordings. */
  putList(items: Recording[], asked = changes): Recording[] {
    const open = App.activeRecord;
    for (const item of items) {
      const known = held.get(item.id);
      if (known && newsSince(item.id, asked).length > 0) continue;
      // Another device has made the minutes anew. Lists lack some of them: a full read replaces all at once.
      const isAnew = known === open && open?.summary && item.summary !== undefined && item.summary !== open.summary;
      if (isAnew) void recordings.refresh(item.id);
      else hold(withListItem(known, item));
    }
    if (App.activeRecord !== open) emit('record-changed', App.activeRecord);
    return known(items.map(({ id }) => id));
  },

  /** Applies a change that the service has accepted. */
  amend(id: string, changed: News['changed']): void {
    const recording = held.get(id);
    if (!recording) return;
    news.set(id, [...newsSince(id), { at: ++changes, changed }]);
    change({ ...recording, ...changed(recording) });
  },

  /** Removes a deleted recording from all lists, or puts it back when the service has refused. */
  hide(id: string, isHidden: boolean): void {
    if (isHidden) hidden.add(id);
    else hidden.delete(id);
    changes++;
    emit('records-changed', { id });
  },

  /** Removes a recording that the service no longer has. A later list may bring it back. */
  drop(id: string): void {
    held.delete(id);
    whole.delete(id);
    changes++;
    emit('records-changed', { id });
  },

  forgetAll(): void {
    held.clear();
    whole.clear();
    hidden.clear();
    news.clear();
    changes++;
  },
};

function hold(recording: Recording): void {
  if (held.get(recording.id) === recording) return;
  const { id } = wellFormed(recording);
  held.set(id, recording);
  changes++;
}

function forgetOldWords(): void {
  const oldest = [...whole.keys()].find((id) => id !== App.activeId);
  if (whole.size <= MOST_WHOLE || !oldest) return;
  whole.delete(oldest);
  news.delete(oldest);
  const { transcript: _, segments: __, ...rest } = held.get(oldest)!;
  hold({ ...rest, metadata: { ...rest.metadata, translations: undefined } });
}

function change(recording: Recording): void {
  hold(recording);
  emit('records-changed', { id: recording.id });
  if (App.activeId === recording.id) emit('record-changed', App.activeRecord);
}

/** The recordings with these ids. A plain loop, because it runs over thousands after each change. */
function known(ids: string[]): Recording[] {
  const found: Recording[] = [];
  for (const id of ids) {
    const recording = recordings.get(id);
    if (recording) found.push(recording);
  }
  return found;
}

/** An ordered list of recordings, held as ids. */
export class RecordingList {
  private ids: string[] = [];
  private now: Recording[] = [];
  private readAt = -1;

  get records(): Recording[] {
    if (this.readAt !== changes) {
      this.now = known(this.ids);
      this.readAt = changes;
    }
    return this.now;
  }

  set records(records: Recording[]) {
    records.forEach(hold);
    this.ids = records.map(({ id }) => id);
    this.readAt = -1;
  }
}

const listed = new RecordingList();

/** `App.records` and `App.activeRecord` read and write the copies above. */
Object.defineProperties(App, {
  records: {
    get: () => listed.records,
    set: (records: Recording[]) => void (listed.records = records),
    enumerable: true,
    configurable: true,
  },
  activeRecord: {
    get: () => (App.activeId !== null && recordings.isRead(App.activeId) ? recordings.get(App.activeId)! : null),
    set(recording: Recording | null) {
      if (recording) {
        hold(recording);
        whole.set(recording.id, changes);
      }
      App.activeId = recording?.id ?? null;
    },
    enumerable: true,
    configurable: true,
  },
});
