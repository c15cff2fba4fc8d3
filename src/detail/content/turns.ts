import { fmtPosition, type Recording, type TranscriptSegment } from '../../core';
import { labelOf } from './speakers';

// Groups the sentences of a transcript into turns: the uninterrupted speech of one person, split about every minute so
// that a long speech still shows times.

export interface Sentence {
  /** The index in the record's segments. */
  index: number;
  text: string;
  /** The start in the audio. Undefined if the service gave no time. */
  second?: number;
}

export interface Turn {
  label: string;
  time: string;
  sentences: Sentence[];
}

const PARAGRAPH_SEC = 60;

/** The second to which a tap on a sentence or a chapter moves playback. */
export function secondOf({ start_sec }: { start_sec?: number }): number | undefined {
  return start_sec === undefined ? undefined : Math.max(0, Math.floor(start_sec));
}

export function timeOf(segment: TranscriptSegment): string {
  const second = secondOf(segment);
  return segment.time || (second === undefined ? '' : fmtPosition(second));
}

function turnOf(segment: TranscriptSegment, index: number): Turn {
  return { label: labelOf(segment), time: timeOf(segment), sentences: [{ index, text: segment.text, second: secondOf(segment) }] };
}

export function turnsOf(segments: TranscriptSegment[]): Turn[] {
  const turns: Turn[] = [];
  let began = 0;
  segments.forEach((segment, index) => {
    const turn = turnOf(segment, index);
    const second = turn.sentences[0]!.second ?? began;
    const current = turns.at(-1);
    if (current?.label === turn.label && second - began < PARAGRAPH_SEC) {
      current.sentences.push(...turn.sentences);
      return;
    }
    began = second;
    turns.push(turn);
  });
  return turns;
}

/** The sentences whose text, translation, speaker or time contains the searched text. */
export function findSentences(
  segments: TranscriptSegment[],
  query: string,
  nameOfLabel: (label: string) => string,
  translated: string[] = [],
): Turn[] {
  const wanted = query.toLowerCase();
  return segments.flatMap((segment, index) => {
    const turn = turnOf(segment, index);
    const text = `${nameOfLabel(turn.label)} ${turn.time} ${segment.text} ${translated[index] ?? ''}`.toLowerCase();
    return text.includes(wanted) ? [turn] : [];
  });
}

/** The sentences of a record. Without these, the paragraphs of its live captions. */
export function segmentsOf({ segments, transcript }: Recording): { segments: TranscriptSegment[]; areCaptions: boolean } {
  if (segments?.length) return { segments, areCaptions: false };
  const paragraphs = (transcript ?? '').split(/[\r\n]+/).map((text) => text.trim()).filter(Boolean);
  return { segments: paragraphs.map((text) => ({ text })), areCaptions: paragraphs.length > 0 };
}

/** The index of the sentence that began last at this position; -1 before the first. Those without a time are passed over. */
export function sentenceAt(segments: TranscriptSegment[], position: number): number {
  let current = -1;
  let begin = -Infinity;
  for (let index = 0; index < segments.length; index++) {
    const { start_sec = begin } = segments[index]!;
    if (start_sec > position) break;
    if (start_sec <= begin) continue;
    current = index;
    begin = start_sec;
  }
  return current;
}
