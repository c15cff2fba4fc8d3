import type { Recording } from './records';

/** The events and their data. Features add their own by declaration merging. */
export interface AppEvents {
  /**
   * A view was entered, possibly the same one again. `returning`: by a step back; `isOther`: the view or its subject
   * is another one than before.
   */
  'view-entered': { view: string; previous: string | null; returning: boolean; isOther: boolean };
  /** The list was loaded again; with an id, only that recording has changed. */
  'records-changed': { id?: string };
  /** The user deletes a recording. It is hidden until the service has answered. `next` is its neighbour in the list. */
  'record-hidden': { id: string; next?: Recording };
  /** The service has deleted a recording: remove the data stored for it. */
  'record-deleted': { id: string };
  /** The service has refused to delete a recording, which is in the list again. */
  'record-kept': { id: string };
  /** A draft was made, approved or refused. */
  'drafts-changed': void;
  /** The assistant has used tools, which may have changed todos. */
  'assistant-worked': void;
  /** `App.activeRecord` has changed. Null while the open recording is being read, or can't be read. */
  'record-changed': Recording | null;
  /** The date has changed: midnight has passed, or the user has returned on a later day. */
  'new-day': void;
  /** Show the open recording's transcript, at `second` if given. */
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
      // A handler that fails must not keep the others from running.
      reportError(error);
    }
  }
}
