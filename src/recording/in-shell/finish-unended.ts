import { within } from '../../net';
import { listedRecordings, RecorderBusy } from '../../pipeline';
import { injected } from '../../shell';
import { isOpen, isRecorderBusy, longestMergeMs, shellRecorder, shellStatus, stopShell, unlessRefused } from './shell-recorder';

/** Has the shell finish a recording that the page gave up waiting for. Rejects while it can't. */
export async function finishUnended(id: string): Promise<void> {
  const status = await shellStatus();
  // A shell that can't be asked goes on with what it was to end.
  const canTell = Boolean(injected()?.getRecordingStatus);
  if ((canTell && !status) || isRecorderBusy()) throw new RecorderBusy('recorder is busy');
  const { unended } = shellRecorder;
  const isUnended = unended?.capture.nativeId === id;
  const isRunning = isOpen(status) || (!canTell && unended !== null);
  if (isRunning && !isUnended) throw new RecorderBusy('another recording runs');
  const isReady = !isRunning && (await listedRecordings()).some((one) => one.id === id && one.state === 'ready');
  if (!isReady) {
    const finishing = isRunning ? stopShell(unended!.seconds(), id) : injected()?.recoverRecording?.(id);
    unlessRefused(await within(longestMergeMs(), Promise.resolve<unknown>(finishing)));
  }
  if (isUnended && shellRecorder.unended === unended) shellRecorder.unended = null;
}
