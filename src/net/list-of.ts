/** A list as the service sent it, without gaps. */
export const listOf = <Entry extends object>(value: Entry[] | null | undefined): Entry[] =>
  Array.isArray(value) ? value.filter((entry) => entry && typeof entry === 'object') : [];

/** The list that was asked for. An answer without it says nothing, and is none. */
export function foundIn<Entry extends object>(value: Entry[] | null | undefined): Entry[] {
  if (value === undefined) throw new Error('no list');
  return listOf(value);
}

/** A number is what it reads like; anything else but a text says nothing. */
export const asText = (value: unknown): string => (typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '');

/** The texts of a service's list of texts. */
export const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter((text) => typeof text === 'string' && text) : []);
