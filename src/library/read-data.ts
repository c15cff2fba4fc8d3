import { readEnvelope } from '../net';

/** What a read answers; undefined when it was refused or didn't get through. */
export async function readData<Data>(address: string): Promise<Data | undefined> {
  try {
    const { ok, data } = await readEnvelope<Data>(await fetch(address));
    return ok ? data : undefined;
  } catch {
    return undefined;
  }
}
