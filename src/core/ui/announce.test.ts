/*
 * Checks the order and the delay of announcements by watching what is added to the region.
 */
import { expect, test } from 'vitest';

test('announcements for screen readers come one after the other, and not while the microphone listens', async () => {
  const region = document.createElement('div');
  region.id = 'kx-said';
  const key = document.createElement('button');
  key.dataset.hears = '';
  document.body.append(region, key);
  const changes: string[][] = [];
  const { attachShadow } = region;
  // The root is closed and can't be reached from outside later, so it is caught as it is made.
  region.attachShadow = (options) => {
    const root = attachShadow.call(region, options);
    new MutationObserver((records) =>
      changes.push(records.flatMap(({ addedNodes }) => [...addedNodes].map(({ textContent }) => textContent!))),
    ).observe(root, { childList: true });
    return root;
  };
  // Imported only now, because the module looks for the region while loading.
  const { announce } = await import('./announce');
  announce('第一句');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(changes).toEqual([]);
  key.remove();
  announce('第二句');
  await expect.poll(() => changes).toEqual([['第一句'], ['第二句']]);
});
