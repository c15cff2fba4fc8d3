/** Midnight six days ago: the start of a week that ends today. */
export function weekStart(now = new Date()): number {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - 6).getTime();
}
