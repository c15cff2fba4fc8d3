// Only one sound plays at a time, and none while a microphone opens. Every player calls `beginSound` first.

let stopCurrent: (() => void) | undefined;

/** Ends the last sound. `end` is called when another sound begins or a microphone opens. */
export function beginSound(end: () => void): void {
  const earlier = stopCurrent;
  stopCurrent = end;
  if (earlier !== end) earlier?.();
}

export function endSound(): void {
  const earlier = stopCurrent;
  stopCurrent = undefined;
  earlier?.();
}
