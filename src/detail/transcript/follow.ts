import { $, App, type Recording } from '../../core';
import { player } from '../player';
import { sentenceAt } from '../content/turns';
import { drawSentence } from './lazy-blocks';

// The sentence that is heard is marked, and the page moves with it, unless the reader has gone to read elsewhere.

let wasPlaying = false;
/** The sentence that stands out. Looking for it among thousands, several times a second, would make scrolling stumble. */
let marked: HTMLElement | null = null;
/** Its place, also when the words have been drawn anew. */
let markedAt = -1;
/** The sentence that the reader was led to; it stands out until the sound is somewhere else. */
let pointed: { of: string; index: number; position: number } | undefined;

export function pointAt(record: Recording, index: number): void {
  pointed = { of: record.id, index, position: player.positionIn(record) };
}

export function followPlayback(body: HTMLElement): void {
  const record = App.activeRecord;
  if (!record?.segments?.length) return;
  const position = player.positionIn(record);
  const isPlaying = player.isPlaying(record);
  if (pointed?.of !== record.id || isPlaying || position !== pointed.position) pointed = undefined;
  const index = pointed?.index ?? (position > 0 || isPlaying ? sentenceAt(record.segments, position) : -1);
  const before = body.contains(marked) ? marked : null;
  const heard = Number(before?.dataset.i ?? -1) === index ? before : ($(`[data-i="${index}"]`, body) ?? drawSentence(index, body));
  const justStarted = isPlaying && !wasPlaying;
  wasPlaying = isPlaying;
  if (heard === before && !justStarted) return;

  const wasMoved = Math.abs(index - markedAt) > 2;
  const isReadingAlong = justStarted || wasMoved || (before !== null && isInSight(before, body));
  before?.removeAttribute('aria-current');
  heard?.setAttribute('aria-current', 'true');
  marked = heard;
  markedAt = index;
  if (heard && isPlaying && isReadingAlong && !isInSight(heard, body, 0.3)) {
    // A long way is jumped: what lies between has only estimated heights, and a slow scroll would miss its end.
    drawSentence(index, body)!.scrollIntoView({ block: 'center', behavior: wasMoved ? 'instant' : 'smooth' });
  }
}

/** `margin` is the share of the height at the bottom that doesn't count: there the next words would be hidden. */
function isInSight(element: HTMLElement, body: HTMLElement, margin = 0): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  const frame = body.getBoundingClientRect();
  return bottom > frame.top && top < frame.bottom - frame.height * margin;
}
