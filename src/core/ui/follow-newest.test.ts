/*
 * Imitates the turning of a phone by changing a pane's width and height in separate frames, then
 * adds text and measures the distance to the end.
 */
import { expect, test } from 'vitest';
import { followNewest } from './follow-newest';

const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

test('on a turned phone, the newest text is still followed, and a reader who has scrolled up stays there', async () => {
  const pane = document.createElement('div');
  // As on iPhones, whose browser doesn't keep a reader in place by itself.
  pane.style.cssText = 'width: 350px; height: 600px; overflow: auto; overflow-anchor: none';
  document.body.append(pane);
  const follow = followNewest(pane);
  const grow = async () => {
    pane.append('上周的事都做完了。'.repeat(400));
    follow();
    await painted();
    await painted();
  };
  const turn = async (width: number, height: number) => {
    pane.style.width = `${width}px`;
    await painted();
    // Some phones change the height later.
    pane.style.height = `${height}px`;
    await painted();
    await grow();
  };
  const toEnd = () => pane.scrollHeight - pane.scrollTop - pane.clientHeight;

  await grow();
  await turn(800, 200);
  expect(toEnd()).toBeLessThan(1);
  await turn(350, 600);
  expect(toEnd()).toBeLessThan(1);
  // 100 is more than the 48 pixels that still count as the end, so following stops. The scroll
  // event must come before the turn: together with a new size, the upward move would be taken for
  // the browser's own.
  pane.scrollTop -= 100;
  await painted();
  await turn(800, 200);
  expect(toEnd()).toBeGreaterThan(1000);
  pane.remove();
});
