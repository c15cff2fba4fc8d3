import { fmtPosition } from '../../core';

// Where the sound of a recording is stored until the upload. All texts about this place are written here.

/** How much of a recording would survive the end of the app. */
export interface Kept {
  lengthSec: number;
  savedSec: number;
}

/** The recorder's own copy, until the queue or the service has the sound. */
export interface RecordersCopy {
  /** The length that the disk has without a gap; Infinity unless a write has failed. */
  savedSec(): number;
  drop(): void;
}

const SAFE = { ended: '已保存至本机', sending: '原音已存本机', waiting: '原音仍在本机' } as const;

export const keptOf = (lengthSec: number, savedSec = lengthSec): Kept => ({ lengthSec, savedSec: Math.min(lengthSec, savedSec) });

/** The shell stores all of its recordings. */
export const BY_SHELL = keptOf(0);

export const isSafe = ({ lengthSec, savedSec }: Kept): boolean => savedSec >= lengthSec;

export const UNSAVED = '还没存到本机';

/** "原音仍在本机", or "12:30 之后还没存到本机 · 请勿关闭应用". */
export function whereIs(kept: Kept, when: keyof typeof SAFE): string {
  if (isSafe(kept)) return SAFE[when];
  return `${kept.savedSec > 0 ? `${fmtPosition(kept.savedSec)} 之后` : ''}${UNSAVED} · 请勿关闭应用`;
}
