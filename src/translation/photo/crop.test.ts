/*
 * Takes crops from `changeCrop` and `turnCrop` through `cutOf` and compares the area cut and the
 * size sent.
 */
import { expect, test } from 'vitest';
import { changeCrop, cutOf, FULL_CROP, turnCrop } from './crop';

/**
 * `FULL_CROP` covers 0.92 of each side; this one leaves no border.
 */
const whole = changeCrop(FULL_CROP, { cw: 1, ch: 1 });

// In the last case the centre may lie between 0.25 and 0.75, so `cx` 2 becomes 0.75 and x is 500.
test.each([
  [
    'a large picture is made smaller',
    { width: 4000, height: 3000 },
    whole,
    { x: 0, y: 0, width: 4000, height: 3000, sent: { width: 1600, height: 1200 } },
  ],
  [
    'a turned picture has its sides exchanged',
    { width: 1000, height: 500 },
    turnCrop(whole, 90),
    { x: 0, y: 0, width: 500, height: 1000, sent: { width: 500, height: 1000 } },
  ],
  [
    'a piece dragged over the edge stays inside',
    { width: 1000, height: 1000 },
    changeCrop(FULL_CROP, { cw: 0.5, ch: 0.5, cx: 2, cy: -1 }),
    { x: 500, y: 0, width: 500, height: 500, sent: { width: 500, height: 500 } },
  ],
])('cropping: %s', (_, picture, crop, cut) => expect(cutOf(picture, crop)).toEqual(cut));
