import type { Recording, TranscriptSegment } from '../../core';

// Speakers of a recording. The service labels voices ("说话人1"); names given by the user are stored by label.

export function labelOf({ speaker }: TranscriptSegment): string {
  return speaker || '?';
}

export function speakerName(record: Recording, label: string): string {
  return String(record.metadata?.speaker_names?.[label] || label);
}

/** The number of an unnamed speaker, else the first letter of the name. */
export function initialOf(name: string): string {
  return /^说话人(\d+)$/.exec(name)?.[1] ?? [...name][0] ?? '?';
}

/** The index of each label by first appearance, which determines its colour. */
export function speakerOrder(segments: TranscriptSegment[]): Map<string, number> {
  const order = new Map<string, number>();
  for (const segment of segments) {
    const label = labelOf(segment);
    if (!order.has(label)) order.set(label, order.size);
  }
  return order;
}

/** The CSS class of a speaker's colour. There are four. */
export function toneOf(place: number): string {
  return ['', 'b', 'c', 'd'][place % 4]!;
}

export function peopleCount({ metadata, segments }: Recording): number {
  const known = metadata?.speakers;
  const count = Array.isArray(known) ? known.length : Number(known) || 0;
  if (count > 0) return count;
  return segments ? speakerOrder(segments).size : 1;
}

export interface Speaker {
  label: string;
  seconds: number;
  /** Percentage of the talk time; 0 if that is unknown. */
  share: number;
}

/** All speakers, sorted by talk time. */
export function speakersOf({ metadata, segments = [] }: Recording): Speaker[] {
  const talkTime = metadata?.diarization?.talk_time ?? {};
  const labels = Object.keys(talkTime).length ? Object.keys(talkTime) : [...speakerOrder(segments).keys()];
  const secondsOf = (label: string) => Number(talkTime[label]) || 0;
  const total = labels.reduce((sum, label) => sum + secondsOf(label), 0);
  return labels
    .map((label) => ({ label, seconds: secondsOf(label), share: total > 0 ? Math.round((secondsOf(label) / total) * 100) : 0 }))
    .sort((one, other) => other.seconds - one.seconds);
}

/** The number of voices that the service has separated; 0 if there was only one. */
export function separatedVoices({ metadata, segments = [] }: Recording): number {
  const count = Number(metadata?.diarization?.speakers) || 0;
  return count >= 2 && segments.length > 0 ? count : 0;
}

export const MAX_NAME = 16;

/** The beginning of a speaker's longest sentence, to recognise them by. */
export function sampleOf(segments: TranscriptSegment[], label: string): string {
  const longest = segments.reduce((best, { speaker, text }) => (speaker === label && text.length > best.length ? text : best), '');
  return [...longest].slice(0, 18).join('');
}
