import { recordings, type Recording } from '../core';
import { API, read } from '../net';

/** What the service knows of a recording now: another device may have changed it since it was opened. */
export async function readAgain(id: string): Promise<Recording> {
  const moment = recordings.moment();
  return recordings.put(await read<Recording>(API.record(id), { anew: true }), moment);
}
