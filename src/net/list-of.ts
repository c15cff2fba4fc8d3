/** The fields of an entry that are texts, numbers and lists. */
interface Form<Entry> {
  texts?: readonly (keyof Entry)[];
  numbers?: readonly (keyof Entry)[];
  lists?: readonly (keyof Entry)[];
}

/** Corrects the fields of an entry in place: services and shells may send numbers as texts, texts as numbers, and odd things. */
export function inForm<Entry extends object>(entry: Entry, { texts = [], numbers = [], lists = [] }: Form<Entry>): Entry {
  const correct = (names: readonly (keyof Entry)[], read: (value: unknown) => unknown) => {
    for (const name of names) if (entry[name] !== undefined) entry[name] = read(entry[name]) as Entry[typeof name];
  };
  correct(texts, asText);
  correct(numbers, (value) => Number(value) || 0);
  correct(lists, (value) => (Array.isArray(value) ? value : undefined));
  return entry;
}

/** The objects of a list, with their fields in form; an empty list for anything else. */
export const listOf = <Entry extends object>(value: Entry[] | null | undefined, form: Form<Entry> = {}): Entry[] =>
  Array.isArray(value) ? value.filter((entry) => entry && typeof entry === 'object').map((entry) => inForm(entry, form)) : [];

/** The entries of a list that have an id, as text. */
export const identified = <Entry extends { id: string }>(value: Entry[] | null | undefined, form: Form<Entry> = {}): Entry[] =>
  listOf(value, { ...form, texts: ['id', ...(form.texts ?? [])] }).filter(({ id }) => id);

/** A text or a number as text; anything else is empty. */
export const asText = (value: unknown): string => (typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '');

/** The non-empty texts of a list from the service. */
export const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(asText).filter(Boolean) : []);
