import { recordings, type Recording } from '../core';
import { whenUserLeaves } from '../net';
import { repaint } from './shown';

/** Data requested before the last renewal are outdated. */
let renewals = 0;

/** Redraws the recording and requests its data again: some may have failed to load, and drafts are written after the minutes. */
export function renewFurtherData(): void {
  renewals++;
  repaint();
}

/**
 * Data about recordings that have addresses of their own. `ask` gets the earlier data, which may still hold, and stay if it fails.
 * The returned function gives the data as far as they are known. It requests them again once the recording has been read again.
 */
export function furtherData<Data>(ask: (record: Recording, before?: Data) => Promise<Data>): (record: Recording) => Data | undefined {
  const known = new Map<string, { version: string; data?: Data }>();

  async function load(record: Recording, version: string): Promise<void> {
    const before = known.get(record.id)?.data;
    const now = { version, data: before };
    known.set(record.id, now);
    now.data = await ask(record, before).catch(() => before);
    if (now.data !== before) repaint();
  }

  whenUserLeaves(() => known.clear());

  return (record) => {
    const version = `${recordings.readAt(record.id)} ${renewals}`;
    if (known.get(record.id)?.version !== version) void load(record, version);
    return known.get(record.id)!.data;
  };
}
