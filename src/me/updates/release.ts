import type { UpdateInfo } from '../../shell';

// Formats an update's description for the dialog.

const MAX_NOTES = 5;
const MAX_NOTE = 34;

/** The release notes as a few short points. */
export function points(notes: string | undefined): string[] {
  const all = String(notes ?? '')
    // "v2.1.0 (2026-05-01): "
    .replace(/^\s*v?\d+(\.\d+)+\s*([(（][^)）]*[)）])?\s*[:：]\s*/i, '')
    .replaceAll('。', '。\n')
    .split(/[；;\r\n]/)
    // Removes explanations after a dash. The hyphen of "Wi-Fi" isn't one.
    .map((piece) => piece.replace(/^[\s·、]+/, '').replace(/\s*([—–]|\B-).*$/s, '').trim())
    .filter((piece) => piece.length > 1)
    .map((piece) => (piece.length > MAX_NOTE ? `${piece.slice(0, MAX_NOTE - 1)}…` : piece));
  return all.length ? all.slice(0, MAX_NOTES) : ['修复若干问题，提升稳定性'];
}

/** 18.6 MB. A text is used as it is. */
export function packageSize(size: string | number | undefined): string {
  if (typeof size !== 'number') return size?.trim() ?? '';
  if (!Number.isFinite(size) || size <= 0) return '';
  return size >= 1_048_576 ? `${(size / 1_048_576).toFixed(1)} MB` : `${Math.max(1, Math.round(size / 1024))} KB`;
}

const LAST_OLD_CODE = 180;

/** True for versions up to 1.8.0, which had another package name: the update is installed as a second app. */
export function isOldApp({ current, currentCode }: UpdateInfo): boolean {
  if (currentCode) return currentCode <= LAST_OLD_CODE;
  const [major = NaN, minor = NaN, patch = NaN, ...more] = String(current ?? '')
    .split('.')
    .map((piece) => (piece.trim() ? Number(piece) : NaN));
  if (more.length || Number.isNaN(major + minor + patch)) return false;
  return major < 1 || (major === 1 && (minor < 8 || (minor === 8 && patch < 1)));
}

export const isMandatory = ({ force, mandatory }: UpdateInfo) => force === true || mandatory === true;
export const offeredVersion = ({ latest, versionName }: UpdateInfo) => latest || versionName || '';
