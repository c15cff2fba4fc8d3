import { android, injected } from '../../shell';
import { isRecorderOpen, shellStatus } from './shell-recorder';

/** The status of the shell's older interface, which not every shell has. */
function olderStatus(): { recording?: boolean; durSec?: number } | null {
  try {
    return JSON.parse(android.now('getCurrentLevel') ?? 'null');
  } catch {
    return null;
  }
}

/** The length of the shell's running recording; null for none, undefined without an answer. */
export async function recordedSeconds(): Promise<number | null | undefined> {
  const status = await shellStatus();
  const older = olderStatus();
  if (isRecorderOpen(status) || older?.recording) return status?.session?.durationSec || older?.durSec || 0;
  return !status && injected.has('getRecordingStatus') ? undefined : null;
}
