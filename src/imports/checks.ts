import { repairDuration } from '../core/media';
import { UPLOAD_LIMITS } from '../pipeline';

const { maxBytes, maxSec } = UPLOAD_LIMITS;
const PROBE_MS = 4000;

/** The reason against importing a file; null for none. Type and name aren't checked: the service inspects the content. */
export function refuseFile(file: { size: number } | null | undefined): string | null {
  if (!file || !(file.size > 0)) return '文件为空或已损坏，来源文件不会被修改';
  return file.size > maxBytes ? `文件过大（单个文件最多 ${maxBytes / 1_048_576}MB）` : null;
}

export function refuseLength(seconds: number): string | null {
  if (seconds <= maxSec) return null;
  return `录音过长（单个文件最多 ${maxSec % 3600 === 0 ? `${maxSec / 3600} 小时` : `${Math.round(maxSec / 60)} 分钟`}）`;
}

/** A file's length in seconds; 0 when the browser can't read it in time. Only parts of the file are loaded. */
export function probeDuration(file: File): Promise<number> {
  const audio = new Audio();
  const address = URL.createObjectURL(file);
  return new Promise<number>((resolve) => {
    audio.addEventListener('durationchange', () => {
      if (audio.duration > 0 && Number.isFinite(audio.duration)) resolve(audio.duration);
    });
    audio.addEventListener('loadedmetadata', () => repairDuration(audio));
    audio.addEventListener('error', () => resolve(0));
    setTimeout(() => resolve(0), PROBE_MS);
    audio.preload = 'metadata';
    audio.src = address;
  }).finally(() => {
    audio.removeAttribute('src');
    URL.revokeObjectURL(address);
  });
}
