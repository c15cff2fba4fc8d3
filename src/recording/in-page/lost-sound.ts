import { toast } from '../../core';

const TOAST_MS = 6000;

/** The disk was cleared during the recording, or can't read all of it any more. */
export function warnOfLostSound(seconds: number): void {
  const minutes = Math.round(seconds / 60);
  if (minutes > 0) toast(`这段录音约有 ${minutes} 分钟没能保留`, TOAST_MS);
}
