type Timer = 'hint' | 'connect' | 'hold' | 'refresh' | 'reconnect' | 'poll' | 'sync' | 'files' | 'import';

const running = new Map<Timer, ReturnType<typeof setTimeout>>();

/** Starts a timer, which replaces a running one of the same name. */
export function after(ms: number, timer: Timer, run: () => void): void {
  stop(timer);
  running.set(timer, setTimeout(() => {
    running.delete(timer);
    run();
  }, ms));
}

export function stop(...timers: Timer[]): void {
  for (const timer of timers) {
    clearTimeout(running.get(timer));
    running.delete(timer);
  }
}
