/** A fault of the service, for tests and for manual trials. */
export interface Fault {
  /** The path after the API prefix. A final "*" matches any rest. */
  path: string;
  method?: string;
  /** A delay before the call is carried out; with `drop: 'reply'`, before the connection is cut. */
  delayMs?: number;
  /** Ends the delay, in place of `delayMs`. */
  until?: Promise<unknown>;
  /** Replaces the real reply by one with this status. */
  status?: number;
  body?: string | ReadableStream;
  /** Cuts the connection before the call is carried out, or after it, so that only the reply is lost. */
  drop?: 'request' | 'reply';
  /** The number of calls to hit; by default all, until the fault is cleared. */
  times?: number;
  headers?: { [name: string]: string };
}

export class Faults {
  private active: (Fault & { isHit(): void })[] = [];

  /** `hit` resolves when the first call has met the fault. */
  add(fault: Fault): { hit: Promise<void> } {
    let isHit!: () => void;
    const hit = new Promise<void>((resolve) => (isHit = resolve));
    this.active.push({ ...fault, isHit });
    return { hit };
  }

  clear(): void {
    this.active = [];
  }

  take(method: string, path: string): Fault | undefined {
    const matches = (fault: Fault) =>
      (!fault.method || fault.method === method)
      && (fault.path.endsWith('*') ? path.startsWith(fault.path.slice(0, -1)) : fault.path === path);
    const fault = this.active.find(matches);
    fault?.isHit();
    if (fault?.times && --fault.times === 0) this.active.splice(this.active.indexOf(fault), 1);
    return fault;
  }
}
