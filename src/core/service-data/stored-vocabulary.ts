import { API, send, userSignal, type AskOptions } from '../../net';
import { withLock } from '../../net/lock';
import { perUser } from '../../net/per-user';
import { readWhole } from './read-whole';

// The user's vocabulary, which the service stores as a whole. The list of words, corrected transcripts and other devices add to it.

export interface StoredVocabulary {
  /** Ids of the industry packs that are switched on. */
  packs?: string[];
  terms?: string[];
  base_count?: number;
}

const shown = perUser(() => ({ vocabulary: {} as StoredVocabulary }));

const show = (stored: StoredVocabulary) => (shown().vocabulary = stored);

export async function readVocabulary(options?: AskOptions): Promise<StoredVocabulary> {
  const { packs, terms } = shown().vocabulary;
  return show(await readWhole<StoredVocabulary>(API.vocab, { packs, terms }, options));
}

/** Reads the vocabulary, applies the change and saves it. Changes are serialised, also among open pages. */
export function changeVocabulary(change: (stored: StoredVocabulary) => StoredVocabulary): Promise<StoredVocabulary> {
  const signal = userSignal();
  return withLock('kx-vocabulary', async () => {
    signal.throwIfAborted();
    const next = change(await readVocabulary());
    return show({ ...next, ...(await send<StoredVocabulary>('PUT', API.vocab, next)) });
  });
}
