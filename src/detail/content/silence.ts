import type { TranscriptSegment } from '../../core';

const LONG_GAP_SEC = 1.5;
/** This much of a pause is kept after a sentence and before the next one. */
const MARGIN_SEC = 0.2;

/** The end of the pause in which the position lies, if that pause is long. */
export function afterSilence(segments: TranscriptSegment[], position: number): number | undefined {
  for (let index = 1; index < segments.length; index++) {
    const { start_sec = 0, end_sec = start_sec } = segments[index - 1]!;
    const { start_sec: next = 0 } = segments[index]!;
    if (next - end_sec >= LONG_GAP_SEC && position >= end_sec + MARGIN_SEC && position < next - MARGIN_SEC) return next;
  }
  return undefined;
}
