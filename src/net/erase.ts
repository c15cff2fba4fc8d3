import { send } from './service';
import type { ServiceError } from './service-error';

/** Deletes something. What is gone already, by another device or by an earlier try, counts as deleted. */
export async function erase(address: string): Promise<void> {
  await send('DELETE', address).catch((error: ServiceError) => {
    if (error.status !== 404 && error.code !== 'NOT_FOUND') throw error;
  });
}
