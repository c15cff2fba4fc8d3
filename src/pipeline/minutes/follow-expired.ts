import { onReturn } from '../../core/moments/on-return';
import { within } from '../../net';
import { followEntry } from './follow-entry';
import { pendingEntries } from './pending-entries';

/** The longest that a recording without an answer holds up the next one. */
const PATIENCE_MS = 30_000;

/** One after the other, the newest first: earlier versions have kept dozens, and requests are limited. */
async function followInTurn(): Promise<void> {
  for (const entry of [...pendingEntries()].reverse()) {
    // It may have been deleted or retried meanwhile, or its user has left.
    if (!entry.expiredAt || !pendingEntries().includes(entry)) continue;
    await within(PATIENCE_MS, followEntry(entry)).catch(() => undefined);
  }
}

/** Follows expired recordings again, now and at each return: the service may have finished them late, or after a retry. */
export function followExpired(): void {
  let running: Promise<void> | null = null;
  const follow = () => (running ??= followInTurn().finally(() => (running = null)));
  void follow();
  onReturn(follow);
}
