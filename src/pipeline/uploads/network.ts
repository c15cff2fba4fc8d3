import { FIRST_API, read, within } from '../../net';
import { injected } from '../../shell';
import { verdictOf } from './retry-policy';

/** The service was out of reach when it was asked last. */
let isLineDead = false;

/** The web view's "offline" may be wrong inside the shell, and its "online" at a router that leads nowhere. */
export async function networkAvailable(): Promise<boolean> {
  if (navigator.onLine) return !isLineDead || isServiceThere();
  const asked = injected()?.isNetworkAvailable?.().catch(() => undefined);
  return (await within(5000, asked ?? Promise.resolve(undefined)).catch(() => undefined))?.available === true;
}

/** Asks for next to nothing, from where recordings go: that costs less than another one that is sent in vain. */
export async function isServiceThere(): Promise<boolean> {
  const isThere = await read(FIRST_API.recordsPage(0, 1), { anew: true }).then(() => true, (error) => verdictOf(error) !== 'unheard');
  isLineDead = !isThere;
  return isThere;
}

/** Whether a failure counts. Of a service that is out of reach, nothing is learnt about what was sent. */
export const isHeard = async (error: unknown): Promise<boolean> => verdictOf(error) !== 'unheard' || isServiceThere();
