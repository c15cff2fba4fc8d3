// One thing sounds at a time, and nothing sounds into a microphone. Whatever plays says so here first.

let stop: (() => void) | undefined;

/** Ends what sounded before. `end` is called once something else begins to sound, or a microphone opens. */
export function beginSound(end: () => void): void {
  const earlier = stop;
  stop = end;
  if (earlier !== end) earlier?.();
}

export function endSound(): void {
  const earlier = stop;
  stop = undefined;
  earlier?.();
}
