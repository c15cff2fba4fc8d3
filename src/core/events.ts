import type { Recording } from './records';

/** What happened, for features that keep in step. A feature may add its own by declaration merging. */
export interface AppEvents {
  /**
   * Another view is shown, or the same one was entered again. `returning`: by a step back through the history; `isOther`:
   * it is another view, or the same one about something else.
   */
  'view-entered': { view: string; previous: string | null; returning: boolean; isOther: boolean };
  /** The list was loaded anew; with an id, only that recording is different. */
  'records-changed': { id?: string };
  /** The user has deleted a recording; `next` stands beside it in the list. */
  'record-deleted': { id: string; next?: Recording };
  /** The service has refused to delete a recording: it is back. */
  'record-kept': void;
  /** The assistant has drafted something that waits for the user's word, or the user has given it. */
  'drafts-changed': void;
  /** The assistant has used its tools for an answer: there may be other todos. */
  'assistant-worked': void;
  /** `App.activeRecord` is another record, or a newer state of the same one; null while the open one is read, or can't be. */
  'record-changed': Recording | null;
  /** Midnight has passed, or the user comes back on a later day: "today" is another day. */
  'new-day': void;
  /** The open recording's words are to be shown, at a moment when one is given. */
  'moment-wanted': { id: string; second?: number };
}

type Handler<Name extends keyof AppEvents> = (detail: AppEvents[Name]) => void;

const handlers = new Map<keyof AppEvents, Set<Handler<never>>>();

/** Listens until the signal aborts, or until the returned function is called. */
export function on<Name extends keyof AppEvents>(name: Name, handler: Handler<Name>, signal?: AbortSignal): () => void {
  const listening = handlers.get(name) ?? new Set();
  handlers.set(name, listening);
  listening.add(handler as Handler<never>);
  const off = () => void listening.delete(handler as Handler<never>);
  signal?.addEventListener('abort', off, { once: true });
  return off;
}

export function emit<Name extends keyof AppEvents>(name: Name, ...detail: AppEvents[Name] extends void ? [] : [AppEvents[Name]]): void {
  for (const handler of [...(handlers.get(name) ?? [])]) {
    try {
      (handler as (detail: unknown) => void)(detail[0]);
    } catch (error) {
      // One feature's fault must not keep the others from hearing; the page's error hook reports it.
      reportError(error);
    }
  }
}
