/** Failures of what nobody has asked for. */
const unasked = new WeakSet<Error>();

export const isUnasked = (failure: Error) => unasked.has(failure);

/** Fetches a part before it is needed. One that can't be had now is fetched when it is opened; nobody is bothered. */
export function fetchAhead<Part>(part: () => Promise<Part>): Promise<Part | undefined> {
  return part().catch((error: Error) => void unasked.add(error));
}
