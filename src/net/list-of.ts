/** The objects of a list from the service; an empty list for anything else. */
export const listOf = <Entry extends object>(value: Entry[] | null | undefined): Entry[] =>
  Array.isArray(value) ? value.filter((entry) => entry && typeof entry === 'object') : [];

/** The entries of a list that have an id, as text: others may send numbers. */
export const identified = <Entry extends { id: string }>(value: Entry[] | null | undefined): Entry[] =>
  listOf(value).map((entry) => ({ ...entry, id: asText(entry.id) })).filter(({ id }) => id);

/** A text or a number as text; anything else is empty. */
export const asText = (value: unknown): string => (typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '');

/** The non-empty texts of a list from the service. */
export const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter((text) => typeof text === 'string' && text) : []);
