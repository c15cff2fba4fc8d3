import { within } from '../../net';
import { listedRecordings, RecorderBusy } from '../../pipeline';
import { injected } from '../../shell';
import { isRecorderOpen, isRecorderBusy, longestMergeMs, shellRecorder, shellStatus, stopShell, unlessRefused } from './shell-recorder';

/** Makes the shell finish a recording whose end it has refused or never confirmed. Rejects while the shell is busy. */
export async function finishUnended(id: string): Promise<void> {
  const status = await shellStatus();
  // A shell without a status call counts as still recording what it was told to end.
  const canReport = injected.has('getRecordingStatus');
  if ((canReport && !status) || isRecorderBusy()) throw new RecorderBusy('recorder is busy');
  const { unended } = shellRecorder;
  const isUnended = unended?.capture.nativeId === id;
  const isRunning = isRecorderOpen(status) || (!canReport && unended !== null);
  if (isRunning && !isUnended) throw new RecorderBusy('another recording runs');
  const isReady = !isRunning && (await listedRecordings()).some((one) => one.id === id && one.state === 'ready');
  if (!isReady) {
    const finishing = isRunning ? stopShell(unended!.seconds(), id) : injected.ask('recoverRecording', id);
    unlessRefused(await within<unknown>(longestMergeMs(), finishing));
  }
  if (isUnended && shellRecorder.unended === unended) shellRecorder.unended = null;
}
