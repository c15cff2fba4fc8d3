import { API, read, send, userSignal, type AskOptions } from '../net';
import { withLock } from '../net/lock';

// The user's own words, as the service holds them: whole. The list of words, a corrected transcript and other devices add to them.

export interface StoredVocabulary {
  /** Ids of the industry packs that are switched on. */
  packs?: string[];
  terms?: string[];
  base_count?: number;
}

export async function readVocabulary(options?: AskOptions): Promise<StoredVocabulary> {
  const stored = await read<StoredVocabulary>(API.vocab, options);
  // Taken for an empty one, the next change would replace all that is there.
  if (Object.keys(stored).length === 0) throw new Error('no vocabulary');
  return stored;
}

/** Changes it as it stands at that moment. Changes take turns, also with those of other open pages. */
export function changeVocabulary(change: (stored: StoredVocabulary) => StoredVocabulary): Promise<StoredVocabulary> {
  const signal = userSignal();
  return withLock('kx-vocabulary', async () => {
    signal.throwIfAborted();
    const next = change(await readVocabulary({ anew: true }));
    return { ...next, ...(await send<StoredVocabulary>('PUT', API.vocab, next)) };
  });
}
