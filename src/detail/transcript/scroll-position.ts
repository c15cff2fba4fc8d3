import { $, $$ } from '../../core';
import { player } from '../player';
import { repaint } from '../shown';
import { isInSight } from './follow';
import { drawSentence } from './lazy-blocks';

/**
 * The reader's position in a scrolled body. After a redraw, content above has estimated heights only, so the position is
 * kept as a sentence and its distance from the top.
 */
export interface ScrollPosition {
  sentence?: number;
  top: number;
}

const topOf = (element: HTMLElement) => element.getBoundingClientRect().top;

export function readScrollPosition(body: HTMLElement): ScrollPosition {
  const isReached = (element: HTMLElement) => element.getBoundingClientRect().bottom > topOf(body);
  const sheet = $$('.turns', body).find(isReached);
  const first = sheet && $$('[data-i]', sheet).find(isReached);
  // The marked sentence is being played, or is where the reader has paused or a link has led. Playback keeps it out of the lowest third:
  // if it has stopped and the mark is there, the reader has gone back to earlier sentences.
  const marked = $('[aria-current]', body);
  const sentence = marked && isInSight(marked, body, player.playing ? 0 : 0.3) ? marked : first;
  return sentence ? { sentence: Number(sentence.dataset.i), top: topOf(sentence) - topOf(body) } : { top: -body.scrollTop };
}

export function restoreScrollPosition({ sentence, top }: ScrollPosition, body: HTMLElement): void {
  const element = sentence === undefined ? null : drawSentence(sentence, body);
  body.scrollTop = element ? body.scrollTop + topOf(element) - topOf(body) - top : -top;
}

/** Redraws the screen after a change of the sentences' heights, without moving those on screen. */
export function repaintInPlace(): void {
  const body = $('.kx-zdt-scr');
  const position = body && readScrollPosition(body);
  repaint();
  if (position?.sentence !== undefined) restoreScrollPosition(position, body!);
}
