/** Errors of prefetched modules, which the user isn't told of. */
const unasked = new WeakSet<Error>();

export const isUnasked = (failure: Error) => unasked.has(failure);

/** Imports a module before it is needed. After a silent failure, it is imported again when it is opened. */
export function fetchAhead<Part>(part: () => Promise<Part>): Promise<Part | undefined> {
  return part().catch((error: Error) => void unasked.add(error));
}
