/** Misbehaviour for tests and for trying out failures by hand. */
export interface Fault {
  /** The path after the API prefix: exact, or a beginning when it ends in "*". */
  path: string;
  method?: string;
  /** Before the call is carried out; for a reply that gets lost, before the connection is cut. */
  delayMs?: number;
  /** In place of a delay: a test ends it. */
  until?: Promise<unknown>;
  /** Answer with this status instead of the real reply. */
  status?: number;
  body?: string;
  /** Cut the connection: before the call is carried out, or after it, so that only the reply is lost. */
  drop?: 'request' | 'reply';
  /** How many calls it hits; without a number, all until it is cleared. */
  times?: number;
  headers?: { [name: string]: string };
}

export class Faults {
  private active: Fault[] = [];

  add(fault: Fault): void {
    this.active.push({ ...fault });
  }

  clear(): void {
    this.active = [];
  }

  take(method: string, path: string): Fault | undefined {
    const fault = this.active.find(
      (one) => (!one.method || one.method === method) && (one.path.endsWith('*') ? path.startsWith(one.path.slice(0, -1)) : one.path === path),
    );
    if (fault?.times && --fault.times === 0) this.active.splice(this.active.indexOf(fault), 1);
    return fault;
  }
}
