/*
 * Decodes the file that `composite` returns and measures it: a large photo must fit the canvas
 * limit without distortion, and lines that need more height than the photo must lengthen it.
 */
import { expect, test } from 'vitest';
import { composite } from './composite';

test('a photo that is too large for the canvas of older iPhones is saved smaller, in its proportions', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 6000, height: 4000 });
  // 24,000,000 pixels give a scale of about 0.836, so the photo is saved as 5016 × 3344.
  const saved = await composite(photo.toDataURL('image/jpeg'), [{ src: '出口', dst: 'Exit' }]);
  const { width, height } = await createImageBitmap(saved);
  expect(width * height).toBeLessThanOrEqual(16_777_216);
  expect(width).toBeGreaterThan(5000);
  expect(width / height).toBeCloseTo(1.5, 3);
});

test('lines that don’t fit on the photo are saved below it, on white', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 600, height: 400 });
  const lines = Array.from({ length: 30 }, () => ({ src: '出口', dst: 'Exit' }));
  const { pen, height } = await drawn(await composite(photo.toDataURL('image/jpeg'), lines));
  // Lines start 69.15 pixels apart, so the last begins at about 2029 of 2110. The first value
  // belongs to the left edge, outside the boxes.
  const lastLine = pen.getImageData(0, height - 80, 600, 80).data;
  expect([lastLine.some((value) => value < 60), lastLine[0]]).toEqual([true, 255]);
  expect(height).toBeGreaterThan(30 * 60);
});

async function drawn(saved: Blob) {
  const picture = await createImageBitmap(saved);
  const { width, height } = picture;
  const pen = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!;
  pen.drawImage(picture, 0, 0);
  return { pen, height };
}
