// Planned reloads (ended session, new version) wait while data exists only in the page's memory.

/** What blocks reloads at present; true for data that may exist only here until it is uploaded. */
const holders = new Map<symbol, boolean>();
const waiting: (() => void)[] = [];

function hold(reason: string, isUnsent: boolean): () => void {
  const holder = Symbol(reason);
  holders.set(holder, isUnsent);
  return () => {
    if (!holders.delete(holder) || holders.size > 0) return;
    waiting.splice(0).forEach(whenReloadIsSafe);
  };
}

/** Blocks planned reloads until the returned function is called. */
export const holdReload = (reason: string): (() => void) => hold(reason, false);

/** `holdReload` for data that may exist only here until it is uploaded. */
export const holdUnsent = (reason: string): (() => void) => hold(reason, true);

/** True while data waits for its upload, which needs a signed-in user. */
export const hasUnsent = (): boolean => [...holders.values()].includes(true);

export function mayReload(): boolean {
  return holders.size === 0;
}

/** Runs `step` as soon as no reload is blocked, at the earliest in the next task. */
export function whenReloadIsSafe(step: () => void): void {
  setTimeout(() => (mayReload() ? step() : waiting.push(step)));
}

export const reloadWhenSafe = (): void => whenReloadIsSafe(() => location.reload());
