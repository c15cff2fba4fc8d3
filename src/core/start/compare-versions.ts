/** Below, at or above 0 as `one` is older than, equal to or newer than `other`. */
export function compareVersions(one: string, other: string): number {
  const numbers = (version: string) => version.split('.').map((piece) => Number(piece) || 0);
  const [left, right] = [numbers(one), numbers(other)];
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}
