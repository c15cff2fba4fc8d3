import { userSignal } from '../../net';

interface Turns {
  /** Over once all that was saved whole is. */
  whole?: Promise<unknown>;
  all?: Promise<unknown>;
}

const turns = new Map<string, Turns>();

/**
 * The service takes the metadata of a recording whole. Whoever saves it waits for all that changes some of it, and these wait for
 * whoever saves it: else a todo that is ticked meanwhile, say, would be open again. Changes that aren't `isWhole` don't wait for each other.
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
