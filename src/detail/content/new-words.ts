const COMMON = new Set(['所以', '然后', '这个', '那个', '我们', '你们', '他们', '就是', '一个', '没有', '什么']);

const wordsIn = (text: string) => new Set(text.match(/[\u4e00-\u9fa5a-zA-Z][\u4e00-\u9fa5a-zA-Z0-9·-]{1,11}/g) ?? []);

/** Up to three words that a correction has added, as suggestions for the user's vocabulary. */
export function newWords(before: string, after: string): string[] {
  // Searching hours of text for each word takes seconds on a phone, so known words are excluded first.
  const known = wordsIn(before);
  return [...wordsIn(after)].filter((word) => !known.has(word) && !before.includes(word) && !COMMON.has(word)).slice(0, 3);
}
