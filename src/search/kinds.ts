/** One thing that global search has found. */
export interface ResultRow {
  /** Tells which row of a later answer is the same find. */
  id?: string;
  title: unknown;
  sub: unknown;
  /** Without it there is nothing to open. */
  open?: () => unknown;
}

/** One heading of global search's results. The feature that owns the things found writes it. */
export interface ResultKind {
  type: string;
  heading: string;
  /** Rows that need no answer of the service: they are shown while it is slow. `find` returns them, too. */
  known?(query: string): ResultRow[];
  /** Rejects when the service could not be asked: nothing found and nothing known are different answers. */
  find(query: string): Promise<ResultRow[]>;
}
