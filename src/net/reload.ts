// Planned reloads (ended session, new version) wait while data exists only in the page's memory.

const holders = new Set<symbol>();
let waiting: (() => void)[] = [];

/** Blocks planned reloads until the returned function is called. */
export function holdReload(reason: string): () => void {
  const holder = Symbol(reason);
  holders.add(holder);
  return () => {
    if (!holders.delete(holder) || holders.size > 0) return;
    const due = waiting;
    waiting = [];
    for (const step of due) step();
  };
}

const unsent = new Set<() => void>();

/** `holdReload` for data that may exist only here until it is uploaded. */
export function holdUnsent(reason: string): () => void {
  const allowReload = holdReload(reason);
  unsent.add(allowReload);
  return () => {
    unsent.delete(allowReload);
    allowReload();
  };
}

/** True while data waits for its upload, which needs a signed-in user. */
export const hasUnsent = (): boolean => unsent.size > 0;

export function mayReload(): boolean {
  return holders.size === 0;
}

/** Runs `step` in the next task, or as soon as no reload is blocked. */
export function whenReloadIsSafe(step: () => void): void {
  if (mayReload()) setTimeout(() => (mayReload() ? step() : waiting.push(step)));
  else waiting.push(step);
}

export const reloadWhenSafe = (): void => whenReloadIsSafe(() => location.reload());
