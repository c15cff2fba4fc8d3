import type { TranscriptSegment } from '../../core';

const LONG_GAP_SEC = 1.5;
/** This much of a pause is kept after a sentence and before the next one. */
const MARGIN_SEC = 0.2;

/** The end of the pause in which the position lies, if that pause is long. What may be speech is no pause. */
export function afterSilence(segments: TranscriptSegment[], position: number): number | undefined {
  const index = segments.findIndex(({ start_sec = 0 }) => start_sec > position);
  if (index < 1) return undefined;
  const { start_sec = 0, end_sec = 0 } = segments[index - 1]!;
  // A sentence without a known end may last until the next one begins.
  if (end_sec <= start_sec) return undefined;
  // People speak at the same time: an earlier sentence may end last.
  const end = Math.max(...segments.slice(0, index).map((sentence) => sentence.end_sec ?? 0));
  const next = segments[index]!.start_sec!;
  return next - end >= LONG_GAP_SEC && position >= end + MARGIN_SEC && position < next - MARGIN_SEC ? next : undefined;
}
