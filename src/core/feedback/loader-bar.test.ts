import { expect, test } from 'vitest';
import { withLoaderBar } from './loader-bar';

test('the first load of a page shows nothing either if it is brief', async () => {
  // Until the page is painted: callbacks of a frame run before its styles are computed.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  const bar = () => getComputedStyle(document.getElementById('kxLoader')!);
  let end!: () => void;
  const work = withLoaderBar('正在打开', new Promise<void>((resolve) => (end = resolve)));
  expect(bar().visibility).toBe('hidden');
  await expect.poll(() => bar().visibility).toBe('visible');
  end();
  await work;
  await expect.poll(() => bar().visibility).toBe('hidden');
});
