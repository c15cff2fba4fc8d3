const coming = new Set<string>();

/** Fetches the code for a tap. Repeated taps on a slow connection count once. */
export async function tapOnce<Code>(tap: string, fetchCode: () => Promise<Code>): Promise<Code | undefined> {
  if (coming.has(tap)) return undefined;
  coming.add(tap);
  return fetchCode().finally(() => coming.delete(tap));
}
