/** The chosen area of a turned picture. Lengths are shares of the sides of the turned picture. */
export interface Crop {
  /** Degrees, clockwise. */
  rotation: 0 | 90 | 180 | 270;
  /** Centre and size. */
  cx: number;
  cy: number;
  cw: number;
  ch: number;
}

export const FULL_CROP: Crop = { rotation: 0, cx: 0.5, cy: 0.5, cw: 0.92, ch: 0.92 };

const MAX_SIDE = 1600;

const within = (value: number, size: number) => Math.min(1 - size / 2, Math.max(size / 2, value));

/** Keeps the area inside the picture. */
export function changeCrop(crop: Crop, change: Partial<Crop>): Crop {
  const next = { ...crop, ...change };
  return { ...next, cx: within(next.cx, next.cw), cy: within(next.cy, next.ch) };
}

export function turnCrop(crop: Crop, degrees: 90 | 270): Crop {
  return { ...crop, rotation: ((crop.rotation + degrees) % 360) as Crop['rotation'], cx: 0.5, cy: 0.5 };
}

interface Size {
  width: number;
  height: number;
}

export interface Place extends Size {
  x: number;
  y: number;
}

export function turnedSize({ width, height }: Size, { rotation }: Crop): Size {
  return rotation % 180 ? { width: height, height: width } : { width, height };
}

/** The area in pixels of the turned picture, and the size in which it is sent. */
export function cutOf(picture: Size, crop: Crop): Place & { sent: Size } {
  const turned = turnedSize(picture, crop);
  const width = Math.max(1, Math.round(crop.cw * turned.width));
  const height = Math.max(1, Math.round(crop.ch * turned.height));
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  return {
    x: Math.round((crop.cx - crop.cw / 2) * turned.width),
    y: Math.round((crop.cy - crop.ch / 2) * turned.height),
    width,
    height,
    sent: { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) },
  };
}
