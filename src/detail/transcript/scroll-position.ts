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
  // Off screen, the sentence that is being played would no longer be followed.
  const played = player.playing && $('[aria-current]', body);
  const sentence = played && isInSight(played, body) ? played : first;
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
