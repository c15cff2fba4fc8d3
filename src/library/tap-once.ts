const coming = new Set<string>();

/** Fetches the code for a tap. Over a slow line the user taps again until it has come: the same tap counts once. */
export async function tapOnce<Code>(tap: string, fetchCode: () => Promise<Code>): Promise<Code | undefined> {
  if (coming.has(tap)) return undefined;
  coming.add(tap);
  return fetchCode().finally(() => coming.delete(tap));
}
