import { recordings, type Recording } from '../core';
import { whenUserLeaves } from '../net';
import { repaint } from './shown';

interface FurtherData<Data> {
  /** The data as far as they are known. Requests them if the recording has been read since they were. */
  of(record: Recording): Data | undefined;
  /** Has the data of all recordings requested again. */
  renew(): void;
}

/** Data about recordings that have addresses of their own. `ask` gets the earlier data, which may still hold, and stay if it fails. */
export function furtherData<Data>(ask: (record: Recording, before?: Data) => Promise<Data>): FurtherData<Data> {
  const known = new Map<string, { readAt?: number; data?: Data }>();

  async function load(record: Recording, readAt?: number): Promise<void> {
    const before = known.get(record.id)?.data;
    const now = { readAt, data: before };
    known.set(record.id, now);
    now.data = await ask(record, before).catch(() => before);
    if (now.data !== before) repaint();
  }

  whenUserLeaves(() => known.clear());

  return {
    of(record) {
      const readAt = recordings.readAt(record.id);
      if (!known.has(record.id) || known.get(record.id)!.readAt !== readAt) void load(record, readAt);
      return known.get(record.id)!.data;
    },
    renew() {
      for (const entry of known.values()) entry.readAt = -1;
      repaint();
    },
  };
}
