/** About six lines on a phone. */
const LENGTH = 120;
const SENTENCE_END = /[。！？!?…]["”’」』）)]*|\.(?=\s)/g;

/**
 * Splits growing text into paragraphs. Only the last one ever changes, so that the browser needn't lay out the others
 * again.
 */
export function paragraphsOf(text: string): string[] {
  const paragraphs: string[] = [];
  let start = 0;
  while (text.length - start > LENGTH) {
    SENTENCE_END.lastIndex = start + LENGTH;
    const end = SENTENCE_END.exec(text);
    // Speech without a sentence end is cut at a fixed length.
    const cut = end && end.index < start + 5 * LENGTH ? SENTENCE_END.lastIndex : start + 5 * LENGTH;
    if (cut >= text.length) break;
    paragraphs.push(text.slice(start, cut));
    start = cut;
  }
  return [...paragraphs, text.slice(start)];
}
