import { fmtPosition } from '../../core';
import { whereIs, type Kept } from '../../pipeline';

type StorageLevel = 'unknown' | 'ok' | 'warn' | 'stop';
/** "adjusted" needs no action; "blocked" needs the user. */
export type MicrophoneState = 'normal' | 'adjusted' | 'blocked';

export interface Banner {
  kind: 'stop' | 'unsaved' | 'warn' | 'mic-blocked' | 'mic-adjusted';
  title: string;
  desc: string;
  actions: string[];
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Whether the free space still holds a recording. An unknown figure never counts as full. */
export function storageLevel(
  freeBytes: number | null | undefined,
  bytesPerSec: number,
  { warnSec = 600, stopSec = 60 } = {},
): StorageLevel {
  if (!isNumber(freeBytes) || freeBytes < 0 || !isNumber(bytesPerSec) || bytesPerSec <= 0) return 'unknown';
  const seconds = freeBytes / bytesPerSec;
  if (seconds <= stopSec) return 'stop';
  return seconds <= warnSec ? 'warn' : 'ok';
}

export const LOW_RMS = 0.005;
const BLOCKED_SEC = 15;
const CLIPPING_RATIO = 0.02;

export interface Signal {
  /** The share of polls that found the level at its maximum. */
  clipRatio?: number;
  rms?: number;
  /** For how long the level has been close to zero. */
  lowSec?: number;
}

/** A covered microphone may have clipped before: "blocked" goes first. */
export function micQualityState({ clipRatio, rms, lowSec }: Signal): MicrophoneState {
  if (isNumber(rms) && rms < LOW_RMS && isNumber(lowSec) && lowSec >= BLOCKED_SEC) return 'blocked';
  return isNumber(clipRatio) && clipRatio > CLIPPING_RATIO ? 'adjusted' : 'normal';
}

/** For a disk that refuses sound although the page's quota has room. */
export const unsavedBanner = (kept: Kept): Banner => ({
  kind: 'unsaved',
  title: '存储空间不足',
  desc: whereIs(kept, 'ended'),
  actions: [],
});

/** At most one banner. Storage goes first, for a full disk ends the recording. */
export function bannerFor(storage: StorageLevel, microphone: MicrophoneState, savedSec: number): Banner | null {
  if (storage === 'stop') {
    return {
      kind: 'stop',
      title: '存储空间不足',
      desc: `音频已保存至 ${fmtPosition(savedSec)}，清理空间后可以继续`,
      actions: ['结束录音', '清理空间'],
    };
  }
  if (storage === 'warn') return { kind: 'warn', title: '存储空间偏低', desc: '录音仍在继续，建议清理后再录长会议', actions: [] };
  if (microphone === 'blocked') return { kind: 'mic-blocked', title: '几乎收不到声音', desc: '检查麦克风是否被遮挡 · 录音继续', actions: [] };
  if (microphone === 'adjusted') return { kind: 'mic-adjusted', title: '音量过大 · 已自动调整', desc: '录音继续，无需操作', actions: [] };
  return null;
}
