import { loadPicture } from './camera';
import type { PhotoLine } from './lines';

const MARGIN = 12;
/** The largest canvas of iOS 16 and 17, in pixels. Larger ones stay empty and can't be saved. */
const MAX_AREA = 4096 * 4096;

/** Draws the translation over the picture. */
export async function composite(picture: string, lines: PhotoLine[]): Promise<Blob> {
  const image = await loadPicture(picture);
  const canvas = document.createElement('canvas');
  const scale = Math.min(1, Math.sqrt(MAX_AREA / (image.naturalWidth * image.naturalHeight)));
  canvas.width = Math.floor(image.naturalWidth * scale);
  canvas.height = Math.floor(image.naturalHeight * scale);
  const pen = canvas.getContext('2d')!;
  pen.drawImage(image, 0, 0, canvas.width, canvas.height);
  pen.textBaseline = 'top';
  const size = Math.max(18, Math.round(canvas.width / 26));
  let y = 24;
  for (const { src, dst } of lines) {
    if (y > canvas.height - 40) break;
    pen.font = `bold ${size}px sans-serif`;
    const width = Math.min(pen.measureText(dst || src).width + 2 * MARGIN, canvas.width - 32);
    const height = size * (src ? 2.05 : 1.35) + MARGIN;
    pen.fillStyle = 'rgb(255 255 255 / 96%)';
    pen.beginPath();
    pen.roundRect(16, y, width, height, 10);
    pen.fill();
    pen.fillStyle = '#101122';
    pen.fillText(dst, 28, y + 6, canvas.width - 56);
    pen.font = `600 ${Math.round(size * 0.62)}px sans-serif`;
    pen.fillStyle = '#9498b0';
    pen.fillText(src, 28, y + 6 + size * 1.18, canvas.width - 56);
    y += height + 10;
  }
  return new Promise((resolve, reject) => {
    canvas.toBlob((content) => (content ? resolve(content) : reject(new Error('no picture'))), 'image/jpeg', 0.9);
  });
}
