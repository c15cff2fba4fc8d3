/*
 * Lays pages side by side in a scrolling strip. A click on a dot just scrolls the strip, and the
 * resulting scroll events move the highlight, so swipes and clicks share one path.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { $, $$ } from '../../core';
import './deck.css';

/** Pages to swipe through, with a dot for each. A single page has none. */
export function deck(pages: TemplateResult[]): TemplateResult {
  if (pages.length < 2) return html`${pages}`;
  return html`<div class="kx-home-deck">
    <div class="kx-home-swipe" tabindex="0" role="group" aria-label="左右滑动查看" @scroll=${markDot}>
      ${pages.map((page) => html`<div class="swipe-page">${page}</div>`)}
    </div>
    <div class="kx-home-swipe-dots">
      ${pages.map((_, index) => html`<button
        type="button"
        class=${index ? nothing : 'is-active'}
        aria-label="第 ${index + 1} 页"
        @click=${(event: Event) => turnTo(event, index)}
      ></button>`)}
    </div>
  </div>`;
}

/**
 * Must be called while the event is being handled: `currentTarget` is null afterwards.
 */
const deckOf = (event: Event) => (event.currentTarget as Element).closest<HTMLElement>('.kx-home-deck')!;

function turnTo(event: Event, index: number): void {
  const strip = $('.kx-home-swipe', deckOf(event))!;
  strip.scrollTo({ left: index * strip.clientWidth, behavior: 'smooth' });
}

function markDot(event: Event): void {
  const { scrollLeft, clientWidth } = event.currentTarget as HTMLElement;
  // The nearest page counts: 500 px scrolled at a width of 360 px is 1.39, so the second dot is
  // active. The lower limit of 1 avoids a division by zero while the strip has no width.
  const shown = Math.round(scrollLeft / Math.max(1, clientWidth));
  $$('.kx-home-swipe-dots > *', deckOf(event)).forEach((dot, index) => dot.classList.toggle('is-active', index === shown));
}
