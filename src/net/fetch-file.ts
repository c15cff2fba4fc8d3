import type { KestroInit } from './timeouts';

const PAUSE_MS = 60_000;

/** Fetches sound or a file, which isn't data. The service may put it together while it sends it, and a train goes through tunnels. */
export const fetchFile = (address: string, init?: KestroInit): Promise<Response> => fetch(address, { ...init, __kestroPauseMs: PAUSE_MS } as KestroInit);
