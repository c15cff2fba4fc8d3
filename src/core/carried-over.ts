interface Change {
  text: string;
  /** Where it begins and ends in the text that was changed. */
  from: number;
  to: number;
}

function changeOf(before: string, text: string): Change {
  const most = Math.min(before.length, text.length);
  let from = 0;
  while (from < most && before[from] === text[from]) from++;
  let same = 0;
  while (same < most - from && before.at(-1 - same) === text.at(-1 - same)) same++;
  return { text, from, to: before.length - same };
}

/**
 * A correction of `before`, made in what `before` has become meanwhile. Undefined when both changed the same place:
 * what is right there only a reader can say.
 */
export function carriedOver(before: string, corrected: string, now: string): string | undefined {
  if (corrected === before || corrected === now) return now;
  if (now === before) return corrected;
  const [first, second] = [changeOf(before, corrected), changeOf(before, now)].sort((one, other) => one.from - other.from) as [Change, Change];
  if (first.to >= second.from) return undefined;
  return first.text.slice(0, first.text.length - (before.length - first.to)) + second.text.slice(first.to);
}
