import type { RecoverableSession } from '../../shell';

export interface OverLimit {
  reason: 'over_limit';
  text: string;
}

/** The service's limits for one recording. */
export const UPLOAD_LIMITS = { maxSec: 18_000, maxBytes: 524_288_000 } as const;

/**
 * The shell's recordings below these values hold no speech. The shell keeps them, but they aren't uploaded automatically. The
 * text of the error card "too-short" depends on the length.
 */
export const SHELL_MINIMUM = { seconds: 0.8, bytes: 4000, peak: 500 } as const;
/** A smaller file of the page's own recorder holds no speech, and is deleted. */
export const PAGE_MINIMUM_BYTES = 1000;

export function checkUploadable(durationSec: number | undefined, sizeBytes: number | undefined): OverLimit | null {
  const over = (text: string): OverLimit => ({ reason: 'over_limit', text });
  const [seconds, bytes] = [durationSec || 0, sizeBytes || 0];
  const minutes = (value: number) => Math.round(value / 60);
  const megabytes = (value: number) => Math.round(value / 1_048_576);
  if (seconds > UPLOAD_LIMITS.maxSec) return over(`这段录音 ${minutes(seconds)} 分钟，超过单条上限 ${minutes(UPLOAD_LIMITS.maxSec)} 分钟`);
  if (bytes > UPLOAD_LIMITS.maxBytes) return over(`这段录音 ${megabytes(bytes)}MB，超过单条上限 ${megabytes(UPLOAD_LIMITS.maxBytes)}MB`);
  return null;
}

/**
 * The reason against uploading a finished recording of the shell automatically; null for none. Interrupted recordings, which
 * the shell finishes at the next start, are uploaded without this check.
 */
export function reasonAgainstUpload(session: Partial<RecoverableSession> = {}): 'over_limit' | 'too_small' | 'too_short' | 'silent' | null {
  const { durationSec = 0, sizeBytes = 0, peakAbs = 0 } = session;
  if (checkUploadable(durationSec, sizeBytes)) return 'over_limit';
  if (sizeBytes > 0 && sizeBytes < SHELL_MINIMUM.bytes) return 'too_small';
  if (durationSec > 0 && durationSec < SHELL_MINIMUM.seconds) return 'too_short';
  // A recovered session reports silence without a measurement.
  if (session.qualityMetricsAvailable === true && (session.isSilent === true || peakAbs < SHELL_MINIMUM.peak)) return 'silent';
  return null;
}
