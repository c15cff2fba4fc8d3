/** Midnight six days ago: with today, a week. */
export function weekStart(now = new Date()): number {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - 6).getTime();
}
