import type { Page } from '@playwright/test';
import { frames } from './timing';

type Point = [x: number, y: number];

/** Draws a finger over the screen, as the browser itself would feel it. */
export async function drag(page: Page, from: Point, to: Point, steps = 12): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: Point[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: points.map(([x, y]) => ({ x, y })) });
  await touch('touchStart', from);
  for (let step = 1; step <= steps; step++) {
    await touch('touchMove', [from[0] + ((to[0] - from[0]) * step) / steps, from[1] + ((to[1] - from[1]) * step) / steps]);
    // A finger moves with the picture beneath it.
    await frames(page, 1);
  }
  // A finger that rests before it is lifted doesn't throw the page, which would go on moving.
  await frames(page, 8);
  await touch('touchEnd');
  await session.detach();
}

/** Taps a place twice. `seen` waits for what a tap has changed. */
export async function tapTwice(page: Page, [x, y]: Point, pauseMs: number, seen: () => Promise<unknown>): Promise<void> {
  const session = await page.context().newCDPSession(page);
  // The page compares the timestamps of the events: they keep their distance, even on a busy machine.
  const start = Date.now() / 1000;
  for (const timestamp of [start, start + pauseMs / 1000]) {
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }], timestamp });
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [], timestamp: timestamp + 0.02 });
    await seen();
  }
  await session.detach();
}
