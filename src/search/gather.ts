import type { ResultKind, ResultRow } from './kinds';

export interface Section extends Pick<ResultKind, 'type' | 'heading'> {
  rows: ResultRow[];
}

export interface Findings {
  sections: Section[];
  /** Kinds that have not answered yet, and those that could not be asked. */
  waiting: number;
  failed: number;
}

/** One slow source keeps the others from being shown no longer than this. */
const PATIENCE_MS = 1000;

/** Rows on screen keep their places: a later row takes that of the same find, or stands below all others. */
const joined = (shown: ResultRow[], later: ResultRow[]) => [...new Map([...shown, ...later].map((row) => [row.id ?? row, row])).values()];

/**
 * Asks every source at the same time and shows what they found once all have answered. When one is slow, the others
 * are shown after a while, and what it finds stands below them: nothing moves under the finger.
 */
export async function gather(query: string, kinds: ResultKind[], show: (findings: Findings) => void): Promise<void> {
  const found: (Section | undefined)[] = [];
  const findings: Findings = { sections: [], waiting: kinds.length, failed: 0 };
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    kinds.forEach(({ type, heading, known }, place) => {
      const rows = known?.(query) ?? [];
      if (rows.length > 0) found[place] ??= { type, heading, rows };
    });
    findings.sections = found.filter((section) => section !== undefined);
    show(findings);
  }, PATIENCE_MS);

  await Promise.all(
    kinds.map(async ({ type, heading, find }, place) => {
      const rows = await find(query).catch(() => void findings.failed++);
      findings.waiting--;
      const shown = found[place];
      if (shown && rows) shown.rows = joined(shown.rows, rows);
      else if (rows?.length) {
        found[place] = { type, heading, rows };
        if (isLate) findings.sections.push(found[place]);
      }
      if (isLate) show(findings);
    }),
  );
  clearTimeout(timer);
  if (isLate) return;
  findings.sections = found.filter((section) => section !== undefined);
  show(findings);
}
