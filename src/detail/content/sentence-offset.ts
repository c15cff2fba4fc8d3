import type { TranscriptSegment } from '../../core';

/** Where a sentence stands in the words as plain text, which may have been corrected since: of equal ones, the one nearest to where it was. */
export function sentenceOffset(segments: TranscriptSegment[], sentence: number, text: string): number {
  const lengthOf = (some: TranscriptSegment[]) => some.reduce((sum, segment) => sum + (segment.text ?? '').length, 0);
  const likely = Math.round((text.length * lengthOf(segments.slice(0, sentence))) / (lengthOf(segments) || 1));
  const words = (segments[sentence]?.text ?? '').trim();
  const [before, after] = [text.lastIndexOf(words, likely), text.indexOf(words, likely)];
  if (before < 0 && after < 0) return likely;
  return before < 0 || (after >= 0 && after - likely < likely - before) ? after : before;
}
