import { API, listOf, read, send } from '../net';

// Words that the service trusts when it writes the minutes. It keeps them whole, and the transcript editor and other
// devices add to them too: each change is made to the lists as they stand at that moment, one after another.

export interface Vocabulary {
  /** Ids of the industry packs that are switched on. */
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
  /** In the list from now on, or out of it. */
  on: boolean;
}

export const MAX_TERM = 16;

type Stored = Partial<Vocabulary> & { base_count?: number };

const textsOf = (value: unknown) => (Array.isArray(value) ? (value as string[]) : []);
const listsOf = ({ packs, terms }: Stored): Vocabulary => ({ packs: textsOf(packs), terms: textsOf(terms) });

export function changed(vocabulary: Vocabulary, { list, value, on }: Change): Vocabulary {
  const others = vocabulary[list].filter((one) => one !== value);
  if (on && others.length < vocabulary[list].length) return vocabulary;
  return { ...vocabulary, [list]: on ? [...others, value] : others };
}

/** What the service holds, with the changes that are still on their way to it. */
export class VocabularyCopy {
  packs: Pack[] = [];
  baseCount = 0;
  private held: Vocabulary | undefined;
  private onTheirWay: Change[] = [];
  private last: Promise<unknown> = Promise.resolve();

  /** Undefined until the service has answered once. */
  get shown(): Vocabulary | undefined {
    return this.held && this.onTheirWay.reduce(changed, this.held);
  }

  async load(): Promise<void> {
    const [offer, stored] = await Promise.all([
      // The user's own terms are of use without the packs.
      read<{ packs?: Pack[]; base?: { count?: number } }>(API.vocabPacks, { retries: 2 }).catch(() => undefined),
      read<Stored>(API.vocab, { retries: 2 }),
    ]);
    this.held = listsOf(stored);
    if (offer?.packs) this.packs = listOf(offer.packs);
    this.baseCount = Number(offer?.base?.count ?? stored.base_count ?? this.baseCount) || 0;
  }

  /** Shows the change at once. One that can't be stored is taken back, and rejects. */
  async change(change: Change): Promise<void> {
    this.onTheirWay.push(change);
    const write = this.last.then(async () => {
      const next = changed(listsOf(await read<Stored>(API.vocab, { anew: true })), change);
      const stored = await send<Stored>('PUT', API.vocab, next);
      this.held = listsOf({ ...next, ...stored });
    });
    this.last = write.catch(() => undefined);
    try {
      await write;
    } finally {
      this.onTheirWay.splice(this.onTheirWay.indexOf(change), 1);
    }
  }
}
