import type { TranscriptSegment } from '../../core';

/**
 * The offset of a sentence in the transcript as plain text. The text may have been corrected since: of equal sentences,
 * the one nearest to the original position counts.
 */
export function sentenceOffset(segments: TranscriptSegment[], sentence: number, text: string): number {
  const lengthOf = (some: TranscriptSegment[]) => some.reduce((sum, segment) => sum + segment.text.length, 0);
  const likely = Math.round((text.length * lengthOf(segments.slice(0, sentence))) / (lengthOf(segments) || 1));
  const words = (segments[sentence]?.text ?? '').trim();
  const [before, after] = [text.lastIndexOf(words, likely), text.indexOf(words, likely)];
  if (before < 0 && after < 0) return likely;
  return before < 0 || (after >= 0 && after - likely < likely - before) ? after : before;
}
