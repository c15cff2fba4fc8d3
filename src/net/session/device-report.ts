/*
 * Sends the device's data with the access token of a request until the service has accepted it.
 * Callers neither wait for the report nor see its errors. Two variables in memory hold back
 * further reports while one is under way and for a minute after a failure; a stored mark does so
 * across page loads.
 */
import { withApiBase } from '../api-base';
import { boundedOriginalFetch } from '../bounded-fetch';
import { fetchAhead } from '../fetch-ahead';
import { API_PREFIX, APP_KEY } from '../settings';
import { loadItem, saveItem } from '../storage';
import { DEVICE_REPORTED } from './renewal';
import type { TokenSet } from './tokens';

const PAUSE_AFTER_FAILURE_MS = 60_000;
let inFlight = false;
let retryAfter = 0;

/** Reports the device once per installation, with the first request that has a valid token. */
export function syncDeviceInfoOnce({ access }: TokenSet): void {
  if (!access || inFlight || Date.now() < retryAfter || loadItem(DEVICE_REPORTED) === '1') return;
  inFlight = true;
  void report(access)
    .catch(() => false)
    .then((accepted) => {
      // Reached after a rejection too, which has become `false` by then. Otherwise one lost
      // connection would block reports until the next page load.
      inFlight = false;
      if (accepted) saveItem(DEVICE_REPORTED, '1');
      else retryAfter = Date.now() + PAUSE_AFTER_FAILURE_MS;
    });
}

async function report(access: string): Promise<boolean> {
  const device = await fetchAhead(() => import('./device'));
  if (!device) return false;
  const response = await boundedOriginalFetch(withApiBase(`${API_PREFIX}me/device-info`), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${access}`, 'X-App-Key': APP_KEY },
    credentials: 'include',
    body: JSON.stringify({ device: device.buildDeviceBody() }),
  });
  return response.ok;
}
