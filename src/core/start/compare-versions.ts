/** Negative if `one` is older than `other`, 0 if equal, positive if newer. */
export function compareVersions(one: string, other: string): number {
  const numbers = (version: string) => version.split('.').map((piece) => Number(piece) || 0);
  const [left, right] = [numbers(one), numbers(other)];
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}
