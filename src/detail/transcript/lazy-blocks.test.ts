/*
 * Checks, with real browser layout, that a long transcript keeps the reader's place while its
 * blocks are still being drawn. The pieces turn out twice as high as estimated, so a position
 * computed from estimates would miss. One test rebuilds the transcript and restores a place read
 * before; the other lets the background drawing run without the browser's scroll anchoring.
 */
import { html, nothing, render } from 'lit-html';
import { expect, test } from 'vitest';
import { readScrollPosition, restoreScrollPosition } from './scroll-position';
import { lazyBlocks } from './lazy-blocks';

const SENTENCES = 2000;
/** Twice the estimated height. */
const HEIGHT = 40;
const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

test('a redraw of a long transcript restores the reader’s position at once', async () => {
  const body = document.createElement('div');
  body.style.cssText = 'height: 600px; overflow: auto';
  document.body.append(body);
  const sentences = () => [...body.querySelectorAll<HTMLElement>('[data-i]')];
  const draw = () => render(html`${lazyBlocks(Array.from({ length: SENTENCES }, (_, index) => ({
    from: index, likelyHeight: HEIGHT / 2, draw: () => html`<p data-i=${index} style="height: ${HEIGHT}px; margin: 0"></p>`,
  })))}`, body);
  const inSight = () => sentences()
    .map((sentence) => [sentence.dataset.i, Math.round(sentence.getBoundingClientRect().top - body.getBoundingClientRect().top)] as const)
    .filter(([, top]) => top > -HEIGHT && top < 600);

  draw();
  await painted();
  expect(inSight()).toHaveLength(600 / HEIGHT);
  await expect.poll(() => sentences().length).toBe(SENTENCES);

  // Scrolling gives the blocks their real heights.
  for (let top = 0; top <= 4030; top += 310) {
    // Steps of 310px are shorter than the 600px frame, so no block is jumped over. The last stop,
    // 4030, isn't a multiple of 40: the upper edge cuts through a sentence, whose offset must come
    // back too.
    body.scrollTop = top;
    await painted();
  }
  const before = inSight();
  const place = readScrollPosition(body);
  // With the old blocks gone, no measured heights carry over: new blocks start at 16 × 20 = 320px
  // instead of 640px.
  render(nothing, body);
  draw();
  restoreScrollPosition(place, body);
  // Nothing has been awaited since the redraw, so only the blocks around the target are drawn, at
  // most 3 × 16 = 48 sentences.
  expect(sentences().length).toBeLessThan(200);
  await painted();
  expect(inSight()).toEqual(before);
  body.remove();
});

test('the text on screen doesn’t move while blocks above it are drawn, even on an older iPhone', async () => {
  const body = document.createElement('div');
  body.className = 'kx-zdt-scr';
  // Older iPhones support neither `content-visibility` nor scroll anchoring.
  body.style.cssText = 'height: 600px; overflow: auto; overflow-anchor: none';
  const style = document.createElement('style');
  style.textContent = '.turns { content-visibility: visible !important }';
  document.body.append(style, body);
  const draw = () => render(html`${lazyBlocks(Array.from({ length: SENTENCES }, (_, index) => ({
    from: index, likelyHeight: HEIGHT / 2, draw: () => html`<p data-i=${index} style="height: ${HEIGHT}px; margin: 0"></p>`,
  })))}`, body);
  draw();
  // Sentence 1000 is in block 62, counted from 0. Blocks 61 to 63 are drawn at once; the 61 above
  // grow later by 320px each, 19,520px in all, which `scrollTop` must make up for.
  const place = { sentence: SENTENCES / 2, top: 100 };
  restoreScrollPosition(place, body);
  expect(body.querySelectorAll('[data-i]').length).toBeLessThan(200);
  const top = () => body.querySelector(`[data-i="${place.sentence}"]`)!.getBoundingClientRect().top - body.getBoundingClientRect().top;
  const allDrawn = () => expect.poll(() => body.querySelectorAll('[data-i]').length).toBe(SENTENCES);
  await allDrawn();
  expect(top()).toBeCloseTo(place.top, 0);

  // As after renaming a speaker.
  draw();
  // Drawing begins in a microtask at the earliest, so right after the redraw the blocks are empty,
  // but keep their measured heights.
  expect(body.querySelectorAll('[data-i]')).toHaveLength(0);
  await allDrawn();
  expect(top()).toBeCloseTo(place.top, 0);
  style.remove();
  body.remove();
});
