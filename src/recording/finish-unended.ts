import { App } from '../core';
import { within } from '../net';
import { listedRecordings, RecorderBusy } from '../pipeline';
import { injected } from '../shell';
import { isOpen, longestMergeMs, recorderOpens, shellStatus, unlessRefused } from './native-capture';
import { forgetUnended, recorderEnds, stopShell, unendedSession } from './stopped';

/** Has the shell finish a recording that the page gave up waiting for. Rejects while it can't. */
export async function finishUnended(id: string): Promise<void> {
  const status = await shellStatus();
  // A shell that can't be asked goes on with what it was to end.
  const canTell = Boolean(injected()?.getRecordingStatus);
  if ((canTell && !status) || recorderEnds() || recorderOpens() || App.recording) throw new RecorderBusy('recorder is busy');
  const stray = isOpen(status) || (!canTell && unendedSession()) ? unendedSession() : null;
  if (stray !== null && stray?.capture.nativeId !== id) throw new RecorderBusy('another recording runs');
  const isReady = !stray && (await listedRecordings()).some((one) => one.id === id && one.state === 'ready');
  if (!isReady) {
    const finishing = stray ? stopShell(stray.seconds(), id) : injected()?.recoverRecording?.(id);
    unlessRefused(await within(longestMergeMs(), Promise.resolve<unknown>(finishing)));
  }
  if (unendedSession()?.capture.nativeId === id) forgetUnended();
}
