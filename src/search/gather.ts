import type { ResultKind, ResultRow } from './kinds';

export interface Section extends Pick<ResultKind, 'type' | 'heading'> {
  rows: ResultRow[];
}

export interface Findings {
  sections: Section[];
  /** The number of sources without a reply, and of those that have failed. */
  waiting: number;
  failed: number;
}

/** After this time, results are shown without waiting for slow sources. */
const PATIENCE_MS = 1000;

/** Merges later rows into those on screen: a row with the same id is replaced, others are appended. */
const joined = (shown: ResultRow[], later: ResultRow[]) => [...new Map([...shown, ...later].map((row) => [row.id ?? row, row])).values()];

/**
 * Asks all sources at once and shows their results together. After a while, results are shown without the slow sources,
 * whose rows are appended later, so that nothing moves under the finger.
 */
export async function gather(query: string, kinds: ResultKind[], show: (findings: Findings) => void): Promise<void> {
  const found: (Section | undefined)[] = [];
  const findings: Findings = { sections: [], waiting: kinds.length, failed: 0 };
  let isLate = false;
  const showFound = () => {
    findings.sections = found.filter((section) => section !== undefined);
    show(findings);
  };
  const timer = setTimeout(() => {
    isLate = true;
    kinds.forEach(({ type, heading, known }, place) => {
      const rows = known?.(query) ?? [];
      if (rows.length > 0) found[place] ??= { type, heading, rows };
    });
    showFound();
  }, PATIENCE_MS);

  await Promise.all(
    kinds.map(async ({ type, heading, known, find }, place) => {
      const rows = await find(query).catch(() => {
        findings.failed++;
        return known?.(query);
      });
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
  if (!isLate) showFound();
}
