import { emit, latest, on, toast } from '../core';
import { onReturn } from '../core/moments/on-return';
import { changeVocabulary, readVocabulary, type StoredVocabulary } from '../core/service-data/stored-vocabulary';
import { API, identified, newKey, read, textsOf, type ServiceError } from '../net';
import { own } from '../net/own';
import { perUser } from '../net/per-user';
import { verdictOf } from '../pipeline';

// The user's vocabulary for speech recognition. Other devices and the transcript editor change it too.

export interface Vocabulary {
  /** Ids of the enabled industry packs. */
  packs: string[];
  terms: string[];
}

export interface Pack {
  id: string;
  name?: string;
  emoji?: string;
  total?: number;
  count?: number;
  sample?: string[];
}

export interface Change {
  list: keyof Vocabulary;
  value: string;
  /** True to add the entry, false to remove it. */
  on: boolean;
}

export const MAX_TERM = 16;

const listsOf = ({ packs, terms }: StoredVocabulary): Vocabulary => ({ packs: textsOf(packs), terms: textsOf(terms) });

export function changed(vocabulary: Vocabulary, { list, value, on }: Change): Vocabulary {
  const others = vocabulary[list].filter((one) => one !== value);
  if (on && others.length < vocabulary[list].length) return vocabulary;
  return { ...vocabulary, [list]: on ? [...others, value] : others };
}

declare module '../core/events' {
  interface AppEvents {
    /** The vocabulary has changed or been stored. `refused`: a change that the service has rejected. */
    'vocabulary-changed': { refused?: Change };
  }
}

/** The key of unstored changes, which belong to their user and are shared by all open pages. */
const UNSTORED = 'kx_vocab_changes';

/** A change with a key, because the same pack may be switched several times. */
type Waiting = Change & { key?: string };

const unstored = () => own.get<Waiting[]>(UNSTORED) ?? [];

/** False if the device's storage is full. */
function keepUnstored(changes: Waiting[]): boolean {
  return own.set(UNSTORED, changes.length > 0 ? changes : undefined);
}

const TRY_AGAIN_MS = 30_000;

/** Whether the service rejects the words themselves, perhaps with status 200. Other refusals end some day. */
function isRejection(error: unknown): boolean {
  const verdict = verdictOf(error);
  return verdict === 'final' || (verdict === 'temporary' && (error as ServiceError).status === 200);
}

/** The service's vocabulary, combined with changes that are still being sent. */
class VocabularyCopy {
  packs: Pack[] = [];
  baseCount = 0;
  private held: Vocabulary | undefined;
  private readonly newest = latest();
  private storing = false;
  private nextTry = 0;

  /** Undefined until the first reply. */
  get shown(): Vocabulary | undefined {
    return this.held && unstored().reduce(changed, this.held);
  }

  get isStored(): boolean {
    return unstored().length === 0;
  }

  nameOf({ list, value }: Change): string {
    return (list === 'packs' && this.packs.find(({ id }) => id === value)?.name) || value;
  }

  async load(): Promise<void> {
    const isNewest = this.newest.begin();
    const [offer, stored] = await Promise.all([
      // The user's own words are shown even if the packs can't be read.
      read<{ packs?: Pack[]; base?: { count?: number } }>(API.vocabPacks, { retries: 2 }).catch(() => undefined),
      readVocabulary({ retries: 2 }),
    ]);
    // A reply to a request from before a change may lack it.
    if (isNewest() || !this.held) this.held = listsOf(stored);
    if (offer?.packs) this.packs = identified(offer.packs);
    this.baseCount = Number(offer?.base?.count ?? stored.base_count ?? this.baseCount) || 0;
    emit('vocabulary-changed', {});
  }

  /** Shows a change at once, and keeps it until the service has stored or rejected it. */
  change(change: Change): void {
    if (!keepUnstored([...unstored(), { ...change, key: newKey() }])) return emit('vocabulary-changed', { refused: change });
    emit('vocabulary-changed', {});
    void this.store();
  }

  /** Stores all waiting changes in one request. If the service rejects several at once, they are sent one by one. */
  async store(): Promise<void> {
    if (this.storing) return;
    this.storing = true;
    for (let most = Infinity; !this.isStored && ownVocabulary() === this; ) {
      let now: Waiting[] = [];
      const error = await changeVocabulary((stored) => {
        // Another page may have stored some of them.
        now = unstored().slice(0, most);
        return now.reduce(changed, listsOf(stored));
      }).then(
        (stored) => {
          this.newest.begin();
          this.held = listsOf(stored);
        },
        (reason: unknown) => reason,
      );
      if (ownVocabulary() !== this) return;
      // Without words, only the reading of the vocabulary was refused.
      const isRefused = now.length > 0 && isRejection(error);
      if (error && !isRefused) {
        clearTimeout(this.nextTry);
        this.nextTry = window.setTimeout(() => void this.store(), TRY_AGAIN_MS);
        break;
      }
      most = isRefused ? 1 : most;
      if (isRefused && now.length > 1) continue;
      keepUnstored(unstored().filter(({ key }) => !now.some((done) => done.key === key)));
      emit('vocabulary-changed', { refused: isRefused ? now[0] : undefined });
    }
    this.storing = false;
  }
}

/** Kept between visits, so that the list appears at once. */
export const ownVocabulary = perUser(() => new VocabularyCopy());

/** Sends changes that a closed page or an outage has left unsent. */
export function installVocabulary(): void {
  const store = () => void ownVocabulary().store();
  store();
  onReturn(store);
  // A sign-in doesn't always reload the page.
  on('profile-changed', store);
  // A rejection may arrive hours later, on any screen.
  on('vocabulary-changed', ({ refused }) => refused && toast(`「${ownVocabulary().nameOf(refused)}」保存失败，请重试`));
}
