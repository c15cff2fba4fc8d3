import { telemetry } from '../../core';
import { deletedUser } from '../../net';
import { isOwn, offlineQueue } from '../../pipeline';
import { showRecovered } from '../recovered-toast';
import { isCapturing } from '../talks';
import { messageOf } from '../upload';
import { takeLeftBehind, type LeftBehind } from './left-behind';
import { tellLost } from './lost-sound';
import { tellMissing } from './missing-sound';
import { keyOf } from './ownership';
import { SMALLEST_BYTES, webPayload } from './page-upload';

const WAIT_MS = 15_000;

/** Told once: some browsers never give the page its store. */
let hasFailed = false;

/** What ended pages had recorded goes to the offline queue like any upload that failed; that of a closed tab also from another open page. */
export async function recoverFromPages(): Promise<void> {
  try {
    await tellMissing();
    if (!isCapturing()) showRecovered(await takeLeftBehind(SMALLEST_BYTES, queue));
  } catch (error) {
    // A phone that has just started may be too slow for its own disk: it is asked again.
    if (!hasFailed) telemetry('page_recovery_fail', 'warn', messageOf(error));
    hasFailed = true;
  }
  setTimeout(recoverFromPages, WAIT_MS);
}

async function queue({ notes, sound, seconds, lostSeconds }: LeftBehind, done: () => void): Promise<boolean> {
  // Its page was ended between storing it there and deleting it here, or its user has deleted their account.
  if (notes.owner === deletedUser() || (await offlineQueue.holds(notes.clientRef))) {
    done();
    return false;
  }
  const payload = webPayload(sound, seconds, { ...notes, clientRef: keyOf(notes) });
  void offlineQueue.enqueue('web', payload, { isUntried: true, owner: notes.owner, copy: { savedSec: () => seconds, drop: done } });
  if (!isOwn(notes.owner)) return false;
  tellLost(lostSeconds);
  // Whoever closed the page right after the end has lost nothing.
  return !notes.hasEnded;
}
