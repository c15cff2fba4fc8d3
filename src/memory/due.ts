const DAY_MS = 86_400_000;

interface Due {
  /** Whole days from now; negative if the date has passed. */
  days: number;
  isPast: boolean;
}

/** Undefined if the text isn't a date. A date without a time ends at midnight. */
export function dueIn(due: string | undefined, now = Date.now()): Due | undefined {
  if (!due) return undefined;
  if (/^\d{4}-\d\d-\d\d$/.test(due)) {
    const days = Math.round((new Date(`${due}T00:00`).getTime() - new Date(now).setHours(0, 0, 0, 0)) / DAY_MS);
    return Number.isNaN(days) ? undefined : { days, isPast: days < 0 };
  }
  const ms = new Date(due).getTime() - now;
  return Number.isNaN(ms) ? undefined : { days: Math.round(ms / DAY_MS), isPast: ms < 0 };
}

/** 还有 3 天, 已逾期 3 天; "" without a date. Doesn't rely on the service's status, which may be `overdue` too early. */
export function dueWords(due: string | undefined, past = '已逾期'): string {
  const found = dueIn(due);
  return found ? `${found.isPast ? past : '还有'} ${Math.abs(found.days)} 天` : '';
}
