import { userSignal } from '../../net';

interface Turns {
  /** Settles when all changes with `isWhole` are done. */
  whole?: Promise<unknown>;
  all?: Promise<unknown>;
}

const turns = new Map<string, Turns>();

/**
 * Runs changes of one recording's metadata in turn. The service stores metadata only as a whole, so saving it would undo a
 * simultaneous change of a part, such as a ticked todo. `isWhole` changes wait for all others, and all others for them;
 * the others run side by side.
 */
export function inTurn<Answer>(recordId: string, change: () => Promise<Answer>, isWhole = true): Promise<Answer> {
  const signal = userSignal();
  const { whole, all } = turns.get(recordId) ?? {};
  const answer = Promise.resolve(isWhole ? all : whole).then(() => {
    signal.throwIfAborted();
    return change();
  });
  const over = answer.catch(() => undefined);
  turns.set(recordId, { whole: isWhole ? over : whole, all: Promise.all([all, over]).then(() => undefined) });
  return answer;
}
