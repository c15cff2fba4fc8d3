/** The objects of a list from the service; an empty list for anything else. */
export const listOf = <Entry extends object>(value: Entry[] | null | undefined): Entry[] =>
  Array.isArray(value) ? value.filter((entry) => entry && typeof entry === 'object') : [];

/** A text or a number as text; anything else is empty. */
export const asText = (value: unknown): string => (typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '');

/** The non-empty texts of a list from the service. */
export const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter((text) => typeof text === 'string' && text) : []);
