import { $, App, type Recording } from '../../core';
import { player } from '../player';
import { sentenceAt } from '../content/turns';
import { drawSentence } from './lazy-blocks';

// Marks the sentence that is being played and scrolls with it, unless the reader has scrolled elsewhere.

let wasPlaying = false;
/** The marked element. Searching for it among thousands several times a second would make scrolling stutter. */
let marked: HTMLElement | null = null;
/** The index of the marked sentence, which survives a redraw. */
let markedAt = -1;
/** The sentence that a link has led to. It stays marked until the playback position changes. */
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
  const current = Number(before?.dataset.i ?? -1) === index ? before : ($(`[data-i="${index}"]`, body) ?? drawSentence(index, body));
  const justStarted = isPlaying && !wasPlaying;
  wasPlaying = isPlaying;
  if (current === before && !justStarted) return;

  const wasMoved = Math.abs(index - markedAt) > 2;
  const isFollowing = justStarted || wasMoved || (before !== null && isInSight(before, body));
  before?.removeAttribute('aria-current');
  current?.setAttribute('aria-current', 'true');
  marked = current;
  markedAt = index;
  if (current && isPlaying && isFollowing && !isInSight(current, body, 0.3)) {
    // Over a long way, sentences in between have estimated heights only, and a smooth scroll would miss its target.
    drawSentence(index, body)!.scrollIntoView({ block: 'center', behavior: wasMoved ? 'instant' : 'smooth' });
  }
}

/** `margin`: the share of the height at the bottom that doesn't count, because the next sentences would be hidden. */
export function isInSight(element: HTMLElement, body: HTMLElement, margin = 0): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  const frame = body.getBoundingClientRect();
  // The search field stays above the scrolled text, and covers its beginning.
  const begin = $('.kx-zdt-langbar', body)?.getBoundingClientRect().bottom ?? frame.top;
  return bottom > begin && top < frame.bottom - frame.height * margin;
}
