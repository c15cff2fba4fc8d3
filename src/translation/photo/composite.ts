import { loadPicture } from './camera';
import type { PhotoLine } from './lines';

const MARGIN = 12;
const TOP = 24;
const GAP = 10;
/** The largest canvas of iOS 16 and 17, in pixels. Larger ones stay empty and can't be saved. */
const MAX_AREA = 4096 * 4096;

/** Draws the translation over the picture. If the picture is too short for all lines, they go on below it, on white. */
export async function composite(picture: string, lines: PhotoLine[]): Promise<Blob> {
  const image = await loadPicture(picture);
  const canvas = document.createElement('canvas');
  const { naturalWidth: imageWidth, naturalHeight: imageHeight } = image;
  const size = Math.max(18, Math.round(imageWidth / 26));
  const heightOf = (src: string) => size * (src ? 2.05 : 1.35) + MARGIN;
  const fullHeight = Math.max(imageHeight, lines.reduce((end, { src }) => end + heightOf(src) + GAP, TOP) + MARGIN);
  const scale = Math.min(1, Math.sqrt(MAX_AREA / (imageWidth * fullHeight)));
  canvas.width = Math.floor(imageWidth * scale);
  canvas.height = Math.floor(fullHeight * scale);
  const pen = canvas.getContext('2d')!;
  pen.scale(scale, scale);
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, imageWidth, fullHeight);
  pen.drawImage(image, 0, 0);
  pen.textBaseline = 'top';
  let y = TOP;
  for (const { src, dst } of lines) {
    pen.font = `bold ${size}px sans-serif`;
    const width = Math.min(pen.measureText(dst || src).width + 2 * MARGIN, imageWidth - 32);
    const height = heightOf(src);
    pen.fillStyle = 'rgb(255 255 255 / 96%)';
    pen.beginPath();
    pen.roundRect(16, y, width, height, 10);
    pen.fill();
    pen.fillStyle = '#101122';
    pen.fillText(dst, 28, y + 6, imageWidth - 56);
    pen.font = `600 ${Math.round(size * 0.62)}px sans-serif`;
    pen.fillStyle = '#9498b0';
    pen.fillText(src, 28, y + 6 + size * 1.18, imageWidth - 56);
    y += height + GAP;
  }
  return new Promise((resolve, reject) => {
    canvas.toBlob((content) => (content ? resolve(content) : reject(new Error('no picture'))), 'image/jpeg', 0.9);
  });
}
