/** One result of the global search. */
export interface ResultRow {
  /** Identifies the same result in a later reply. */
  id?: string;
  title: unknown;
  sub: unknown;
  /** Undefined if the result can't be opened. */
  open?: () => unknown;
}

/** One source of the global search, with its heading. Defined by the feature that owns the data. */
export interface ResultKind {
  type: string;
  heading: string;
  /** Local rows, shown while the service is slow, and when `find` rejects. It returns them too. */
  known?(query: string): ResultRow[];
  /** Rejects if the service couldn't be reached: an empty result means that nothing was found. */
  find(query: string): Promise<ResultRow[]>;
}
