import { App } from '../app';
import { emit } from '../events';
import { lastingOf, withListItem } from './list-item';
import type { Recording } from './recording';
import { withUnchanged } from './unchanged';
import { wellFormed } from './well-formed';

// The one copy of every recording that the page knows. The service owns them: an answer of it comes in through `put` or
// `putList`, a change that it has accepted through `amend`. Lists hold ids, so all of them show the same.

const held = new Map<string, Recording>();
/** When each was read by itself, the last one last. A list says less: it leaves out the words, for one. */
const whole = new Map<string, number>();
/** The page may stay open for weeks: of what was read before these, it keeps what a list shows. */
const MOST_WHOLE = 20;
/** Deleted here. An older answer may still name them. */
const hidden = new Set<string>();
let changes = 0;

interface News {
  at: number;
  changed(recording: Recording): Partial<Recording>;
}

/** The newest single read of each recording and what was changed since: laid over an older answer, which is right in the rest. */
const news = new Map<string, News[]>();
const newsSince = (id: string, asked = -Infinity) => (news.get(id) ?? []).filter(({ at }) => at > asked);

export const recordings = {
  get: (id: string): Recording | undefined => (hidden.has(id) ? undefined : held.get(id)),

  /** Whether all of it is known, not only what a list tells. */
  isRead: (id: string): boolean => whole.has(id) && recordings.get(id) !== undefined,

  /** Another moment each time that it is read: what hangs on it may have come meanwhile. */
  readAt: (id: string): number | undefined => whole.get(id),

  /** Whether the user has deleted it. */
  isHidden: (id: string | undefined): boolean => id !== undefined && hidden.has(id),

  all: (): Recording[] => [...held.values()].filter(({ id }) => !hidden.has(id)),

  /** Remembered by a question, so that its answer undoes nothing that happened meanwhile. No two are the same. */
  moment: (): number => changes++,

  /** Takes over a single read, or another whole recording of the service. */
  put(recording: Recording, asked = changes): Recording {
    const { id } = recording;
    const before = held.get(id);
    const answer = { ...withUnchanged(before, wellFormed(recording)) };
    // One without metadata says nothing of the sound, the names and the ticked todos.
    if (before?.metadata) answer.metadata ??= lastingOf(before.metadata);
    const later = newsSince(id, asked);
    news.set(id, [{ at: asked, changed: () => answer }, ...later]);
    whole.delete(id);
    whole.set(id, changes);
    forgetOldWords();
    change(later.reduce((now, { changed }) => ({ ...now, ...changed(now) }), answer));
    return held.get(id)!;
  },

  /** Takes over a list of the service, whose items say less; gives the recordings as they are known now. */
  putList(items: Recording[], asked = changes): Recording[] {
    const open = App.activeRecord;
    for (const item of items) {
      const known = held.get(item.id);
      if (!known || !newsSince(item.id, asked).length) hold(withListItem(known, item));
    }
    if (App.activeRecord !== open) emit('record-changed', App.activeRecord);
    return known(items.map(({ id }) => id));
  },

  /** Puts what the service has accepted into every place that shows the recording. */
  amend(id: string, changed: News['changed']): void {
    const recording = held.get(id);
    if (!recording) return;
    news.set(id, [...newsSince(id), { at: ++changes, changed }]);
    change({ ...recording, ...changed(recording) });
  },

  /** Takes a recording out of every list, or puts it back when the service has kept it. */
  hide(id: string, isHidden: boolean): void {
    if (isHidden) hidden.add(id);
    else hidden.delete(id);
    changes++;
    emit('records-changed', { id });
  },

  /** The service no longer has it. It is back should a later list name it. */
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
  held.set(recording.id, wellFormed(recording));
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

/** A plain loop: each change of one recording makes it run over thousands. */
function known(ids: string[]): Recording[] {
  const found: Recording[] = [];
  for (const id of ids) {
    const recording = recordings.get(id);
    if (recording) found.push(recording);
  }
  return found;
}

/** Some recordings in an order of their own. */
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

/** The list and the open recording, as everybody reads and replaces them on `App`. */
Object.defineProperties(App, {
  records: { get: () => listed.records, set: (records: Recording[]) => void (listed.records = records), enumerable: true, configurable: true },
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
