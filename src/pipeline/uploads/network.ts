import { FIRST_API, read, within, type ServiceError } from '../../net';
import { injected } from '../../shell';
import { verdictOf } from './verdict';

/** The last request didn't reach the service. */
let wasUnreachable = false;

/** `navigator.onLine` may be false by mistake inside the shell, and true behind a router without internet access. */
export async function networkAvailable(): Promise<boolean> {
  if (navigator.onLine) return !wasUnreachable || isServiceReachable();
  return (await within(5000, injected.ask('isNetworkAvailable')).catch(() => undefined))?.available === true;
}

/** A service in trouble may refuse everything as too many requests. */
const mayBeOutage = (error: unknown) => ['unreachable', 'throttled'].includes(verdictOf(error));

/**
 * Sends a tiny request to the address of the uploads: cheaper than a failing upload. Reads have no quota, so a 429 only means
 * too many requests, however a gateway words it.
 */
export async function isServiceReachable(): Promise<boolean> {
  const isReachable = await read(FIRST_API.recordsPage(0, 1), { anew: true })
    .then(() => true, (error: ServiceError) => error.status !== 429 && !mayBeOutage(error));
  wasUnreachable = !isReachable;
  return isReachable;
}

/** A failure doesn't count as one of the upload's tries while the service is unreachable. */
export const countsAsTry = async (error: unknown): Promise<boolean> => !mayBeOutage(error) || isServiceReachable();
