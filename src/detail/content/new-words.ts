const COMMON = new Set(['所以', '然后', '这个', '那个', '我们', '你们', '他们', '就是', '一个', '没有', '什么']);

const wordsIn = (text: string) => new Set(text.match(/[\u4e00-\u9fa5a-zA-Z][\u4e00-\u9fa5a-zA-Z0-9·-]{1,11}/g) ?? []);

/** Words that a correction brought in: worth teaching to the recogniser. At most three. */
export function newWords(before: string, after: string): string[] {
  // Looking for each word in hours of speech takes seconds on a phone; most of them stand there as they were.
  const known = wordsIn(before);
  return [...wordsIn(after)].filter((word) => !known.has(word) && !before.includes(word) && !COMMON.has(word)).slice(0, 3);
}
