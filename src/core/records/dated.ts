import { fmtDate, fmtTime, parseTime } from '../text/format';
import { timeOf } from './created';
import type { Recording } from './recording';

export const isFromCard = ({ metadata }: Recording) => metadata?.import_source_kind === 'pen';

/** A recording that arrives this long after its end tells its own date, too. */
export const LATE_MS = 3_600_000;
/** No recording waits that long for its upload: the phone's clock was wrong, perhaps in 1970. */
const UNLIKELY_MS = 365 * 86_400_000;

/**
 * Completes the service's date, which is that of the arrival: for a recording card's file, nothing else is known. For a
 * recording that came late, "录于 14:05" or "录于 3月7日" follows.
 */
export function dated(record: Recording, when: string): string {
  if (!when) return '';
  if (isFromCard(record)) return `${when} 同步`;
  const [arrived, recorded] = [new Date(timeOf(record)), parseTime(record.metadata?.recorded_at)];
  const lateMs = recorded ? arrived.getTime() - recorded.getTime() : 0;
  if (!recorded || lateMs < LATE_MS || lateMs > UNLIKELY_MS) return when;
  const isSameDay = arrived.toDateString() === recorded.toDateString();
  return `${when} · 录于 ${isSameDay ? fmtTime(recorded) : fmtDate(recorded.getTime())}`;
}
