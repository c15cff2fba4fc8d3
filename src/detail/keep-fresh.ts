import { App, type Record } from '../core';
import { followRecord, pending, stateOf } from '../pipeline';

const PAUSE_MS = 5000;
const GIVE_UP_MS = 30 * 60_000;

let followed = '';
let scope = new AbortController();

const isUnfinished = (record: Record) => ['transcribing', 'summarizing'].includes(stateOf(record));

/**
 * While a recording is on screen that the service still works on, its news are shown as they come. Recordings made
 * on this phone are followed anyway; this is for those of another one.
 */
export function keepFresh(record: Record | null): void {
  const wanted = record && isUnfinished(record) && !pending.has(record.id) ? record.id : '';
  if (wanted === followed) return;
  scope.abort();
  followed = wanted;
  if (!wanted) return;
  scope = new AbortController();
  const { signal } = scope;
  const until = Date.now() + GIVE_UP_MS;
  const isNews = (now: Record) => stateOf(now) !== stateOf(record!) || now.metadata?.summary_source !== record!.metadata?.summary_source;
  void followRecord(wanted, isNews, { signal, pauseMs: () => PAUSE_MS, until }).then((end) => {
    if (signal.aborted || typeof end === 'string') return;
    followed = '';
    void App.setActive(wanted, { silent: true });
  });
}
