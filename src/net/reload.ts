// No planned reload (ended session, new version) happens while something exists only in the page's memory.

const holders = new Set<symbol>();
let waiting: (() => void)[] = [];

/** Forbids planned reloads until the returned function is called. */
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

/** The same for what may be nowhere else until the service has it. */
export function holdUnsent(reason: string): () => void {
  const allowReload = holdReload(reason);
  unsent.add(allowReload);
  return () => {
    unsent.delete(allowReload);
    allowReload();
  };
}

/** Something waits for its upload, and that for somebody who is signed in. */
export const hasUnsent = (): boolean => unsent.size > 0;

export function mayReload(): boolean {
  return holders.size === 0;
}

/** Runs `step` at the next turn, or as soon as nothing forbids a reload any more. */
export function whenReloadIsSafe(step: () => void): void {
  if (mayReload()) setTimeout(() => (mayReload() ? step() : waiting.push(step)));
  else waiting.push(step);
}

export const reloadWhenSafe = (): void => whenReloadIsSafe(() => location.reload());
