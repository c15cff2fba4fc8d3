/** Errors of imports that `fetchAhead` has made. */
const unasked = new WeakSet<Error>();

export const isUnasked = (failure: Error) => unasked.has(failure);

/**
 * Imports a module before it is needed, or for a caller that shows a failure itself: the user isn't asked to reload the page. After
 * a failure, it is imported again when it is opened.
 */
export function fetchAhead<Part>(part: () => Promise<Part>): Promise<Part | undefined> {
  return part().catch((error: Error) => void unasked.add(error));
}
