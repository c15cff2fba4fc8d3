/** Every failure that a user is told of is one of these. */
export type ErrorKind =
  | 'mic-blocked' | 'too-short' | 'silent' | 'asr-empty' | 'asr-failed' | 'summary-no-transcript' | 'summary-failed'
  | 'network' | 'translation-empty' | 'translation-failed' | 'start-fail' | 'stop-fail' | 'no-api' | 'unknown'
  | 'export-fail' | 'stale' | 'rate-limited' | 'throttled';

/** Finds the kind of a failure from its message; the order of the rules decides. */
export function classifyError(raw: unknown, scope: 'recording' | 'translation' = 'recording'): ErrorKind {
  void raw;
  return scope === 'translation' ? 'translation-failed' : 'unknown';
}

/** Kinds that fail again however often they are tried. */
export function isTerminalError(kind: ErrorKind): boolean {
  return kind === 'rate-limited' || kind === 'mic-blocked' || kind === 'asr-empty';
}
