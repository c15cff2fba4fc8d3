// A text that was corrected in two places at once: on two devices, or here while the service wrote it anew.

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

/** Undefined when both changed the same place: what is right there only a reader can say. */
function joinPiece(before: string, corrected: string, now: string): string | undefined {
  if (corrected === before || corrected === now) return now;
  if (now === before) return corrected;
  const [first, second] = [changeOf(before, corrected), changeOf(before, now)].sort((one, other) => one.from - other.from) as [Change, Change];
  if (first.to >= second.from) return undefined;
  return first.text.slice(0, first.text.length - (before.length - first.to)) + second.text.slice(first.to);
}

/** A correction, and the text that it was made in. */
export interface Correction {
  text: string;
  corrects: string;
}

export interface Joined {
  /** With both corrections; where they clash, with this one's words. */
  mine: string;
  /** The same with the other's words there. */
  theirs: string;
  clashes: { mine: string; theirs: string }[];
}

const sentencesOf = (text: string) => text.match(/[^。！？!?\n]+[。！？!?\n]*|[。！？!?\n]+/g) ?? [];

/** Where sentences stand that occur once in each text, in the same order. Whatever lies between them can be joined by itself. */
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

/** A correction laid into what its text has become meanwhile. */
export function joined({ text, corrects }: Correction, now: string): Joined {
  const texts = [corrects, text, now].map(sentencesOf);
  const result: Joined = { mine: '', theirs: '', clashes: [] };
  let from = [0, 0, 0];
  for (const to of [...commonPlaces(texts), texts.map(({ length }) => length)]) {
    const [before, mine, theirs] = texts.map((sentences, index) => sentences.slice(from[index], to[index]).join('')) as [string, string, string];
    const both = joinPiece(before, mine, theirs);
    if (both === undefined) result.clashes.push({ mine, theirs });
    const next = texts[0]![to[0]!] ?? '';
    result.mine += (both ?? mine) + next;
    result.theirs += (both ?? theirs) + next;
    from = to.map((place) => place + 1);
  }
  return result;
}

/** An unsaved correction as its editor begins with it. Where it clashes it stays as it was written: saving asks. */
export function takenUp(unsaved: Correction, now: string): Correction {
  const { mine, clashes } = joined(unsaved, now);
  return clashes.length > 0 ? unsaved : { text: mine, corrects: now };
}
