/** The lines of the week's digest as plain text, whatever markup stands in them. */
export function linesOf(digest: unknown): string[] {
  return String(digest ?? '')
    .split(/<br\s*\/?>|\n/i)
    .map((line) => line.replace(/<[^>]*>/g, '').replace(/^[·\s]+/, '').trim())
    .filter(Boolean);
}
