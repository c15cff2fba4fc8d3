import { expect, test } from 'vitest';
import { composite } from './composite';

test('a photo that is too large for the canvas of older iPhones is saved smaller, in its proportions', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 6000, height: 4000 });
  const saved = await composite(photo.toDataURL('image/jpeg'), [{ src: '出口', dst: 'Exit' }]);
  const { width, height } = await createImageBitmap(saved);
  expect(width * height).toBeLessThanOrEqual(16_777_216);
  expect(width).toBeGreaterThan(5000);
  expect(width / height).toBeCloseTo(1.5, 3);
});
