import { dataOf } from './envelope';
import type { ServiceError } from './service-error';

/** Refusals are short. The export of a whole account would take too much memory to parse. */
const LONGEST_REFUSAL = 10_000;

/** The received file. Rejects with the service's refusal if that came in its place, which may happen with status 200. */
export async function unlessRefused(file: Blob): Promise<Blob> {
  if (file.size > LONGEST_REFUSAL) return file;
  const text = await file.text();
  try {
    dataOf(200, text, true);
  } catch (error) {
    if ((error as ServiceError).isRefusal) throw error;
  }
  return file;
}
