import type { Recording } from './recording';

export const isFromCard = ({ metadata }: Recording) => metadata?.import_source_kind === 'pen';

/** A recording card's files are dated by their transfer. */
export const dated = (record: Recording, when: string) => (when && isFromCard(record) ? `${when} 同步` : when);
