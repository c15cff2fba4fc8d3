import type { Recording } from './recording';

export const isFromCard = ({ metadata }: Recording) => metadata?.import_source_kind === 'pen';

/** Marks the date of a recording card's file as that of its transfer, which is all that is known. */
export const dated = (record: Recording, when: string) => (when && isFromCard(record) ? `${when} 同步` : when);
