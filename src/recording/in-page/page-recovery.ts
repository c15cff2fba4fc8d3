import { telemetry } from '../../core';
import { deletedUser } from '../../net';
import { isOwn, messageOf, PAGE_MINIMUM_BYTES, uploadQueue } from '../../pipeline';
import { showRecovered } from '../recovered-toast';
import { isCapturing } from '../talks';
import { takeLeftBehind, type LeftBehind } from './left-behind';
import { warnOfLostSound } from './lost-sound';
import { warnOfLostRecordings } from './missing-sound';
import { webPayload } from './page-upload';

const WAIT_MS = 15_000;

/** Reported once: some browsers never open the page's database. */
let hasFailed = false;

/** Moves the recordings of ended pages to the upload queue, at the start and then regularly: another tab may be closed. */
export async function recoverFromPages(): Promise<void> {
  try {
    await warnOfLostRecordings();
    if (!isCapturing()) showRecovered(await takeLeftBehind(PAGE_MINIMUM_BYTES, queue));
  } catch (error) {
    // After the start of the phone its disk may be too slow: the next run tries again.
    if (!hasFailed) telemetry('page_recovery_fail', 'warn', messageOf(error));
    hasFailed = true;
  }
  setTimeout(recoverFromPages, WAIT_MS);
}

async function queue({ notes, sound, seconds, lostSeconds }: LeftBehind, done: () => void): Promise<boolean> {
  // The page ended after queueing the recording and before deleting it here, or the user has deleted their account.
  if (notes.owner === deletedUser() || (await uploadQueue.holds(notes.clientRef))) {
    done();
    return false;
  }
  const payload = webPayload(sound, seconds, { ...notes, liveText: notes.draft });
  const copy = { savedSec: () => seconds, drop: done };
  // It may be found days later.
  void uploadQueue.enqueue('web', payload, { isUntried: true, owner: notes.owner, copy, madeAt: notes.recordedAt?.getTime() });
  if (!isOwn(notes.owner)) return false;
  warnOfLostSound(lostSeconds);
  // A page closed during the upload has lost nothing: the user needn't be told.
  return !notes.hasEnded;
}
