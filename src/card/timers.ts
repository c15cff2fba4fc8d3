type Timer = 'hint' | 'connect' | 'hold' | 'refresh' | 'reconnect' | 'poll' | 'sync' | 'files';

const running = new Map<Timer, ReturnType<typeof setTimeout>>();

/** One of each kind runs at a time; a new one takes the place of the old. */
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
