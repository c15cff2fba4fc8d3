import type { KestroInit } from './timeouts';

const PAUSE_MS = 60_000;

/** Fetches sound or a file. The body may pause for a minute: the service may still be producing it, or the train is in a tunnel. */
export const fetchFile = (address: string, init?: KestroInit): Promise<Response> =>
  fetch(address, { ...init, __kestroPauseMs: PAUSE_MS } as KestroInit);
