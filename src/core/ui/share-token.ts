/** The share token of an old link. Only its presence matters, because sharing was discontinued. */
export function shareToken({ search, hash }: { search: string; hash: string }): string | undefined {
  const asked = new URLSearchParams(search).get('share');
  if (asked) return asked;
  try {
    return decodeURIComponent(/[#&]share=([^&]+)/.exec(hash)?.[1] ?? '') || undefined;
  } catch {
    return undefined;
  }
}
