// Merges two corrections of one text: made on two devices, or here while the service rewrote the text.

interface Change {
  text: string;
  /** The changed range in the original text. */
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

/** Merges one piece; undefined when both corrections changed the same place, so that the user has to choose. */
function joinPiece(before: string, corrected: string, now: string): string | undefined {
  if (corrected === before || corrected === now) return now;
  if (now === before) return corrected;
  const changes = [changeOf(before, corrected), changeOf(before, now)];
  const [first, second] = changes.sort((one, other) => one.from - other.from) as [Change, Change];
  if (first.to >= second.from) return undefined;
  return first.text.slice(0, first.text.length - (before.length - first.to)) + second.text.slice(first.to);
}

/** A corrected text, with the text that it corrects. */
export interface Correction {
  text: string;
  corrects: string;
}

export interface Joined {
  /** The merged text; this correction wins where both clash. */
  mine: string;
  /** The merged text; the other correction wins where both clash. */
  theirs: string;
  clashes: { mine: string; theirs: string }[];
}

const sentencesOf = (text: string) => text.match(/[^。！？!?\n]+[。！？!?\n]*|[。！？!?\n]+/g) ?? [];

/** Positions of sentences that occur once in each text, in the same order. The parts between them are merged separately. */
function commonPlaces(texts: string[][]): number[][] {
  const places = texts.map((sentences) => {
    const place = new Map<string, number>();
    sentences.forEach((sentence, index) => place.set(sentence, place.has(sentence) ? -1 : index));
    return place;
  });
  const common: number[][] = [];
  for (const sentence of texts[0]!) {
    const at = places.map((place) => place.get(sentence) ?? -1);
    if (at.every((place, index) => place > (common.at(-1)?.[index] ?? -1))) common.push(at);
  }
  return common;
}

/** Merges a correction into the current text. */
export function joined({ text, corrects }: Correction, now: string): Joined {
  const texts = [corrects, text, now].map(sentencesOf);
  const result: Joined = { mine: '', theirs: '', clashes: [] };
  let from = [0, 0, 0];
  for (const to of [...commonPlaces(texts), texts.map(({ length }) => length)]) {
    const pieces = texts.map((sentences, index) => sentences.slice(from[index], to[index]).join(''));
    const [before, mine, theirs] = pieces as [string, string, string];
    const both = joinPiece(before, mine, theirs);
    if (both === undefined) result.clashes.push({ mine, theirs });
    const next = texts[0]![to[0]!] ?? '';
    result.mine += (both ?? mine) + next;
    result.theirs += (both ?? theirs) + next;
    from = to.map((place) => place + 1);
  }
  return result;
}

/** An unsaved correction for its editor, merged into the current text. If both clash it stays unmerged: saving asks the user. */
export function takenUp(unsaved: Correction, now: string): Correction {
  const { mine, clashes } = joined(unsaved, now);
  return clashes.length > 0 ? unsaved : { text: mine, corrects: now };
}
