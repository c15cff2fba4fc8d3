/** The lines of the weekly digest as plain text, without markup. */
export function linesOf(digest: unknown): string[] {
  return String(digest ?? '')
    .split(/<br\s*\/?>|\n/i)
    .map((line) => line.replace(/<[^>]*>/g, '').replace(/^[·\s]+/, '').trim())
    .filter(Boolean);
}
