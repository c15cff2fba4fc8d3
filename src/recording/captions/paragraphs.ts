/** About six lines on a phone. */
const LENGTH = 120;
const SENTENCE_END = /[。！？!?…]["”’」』）)]*|\.(?=\s)/g;

/**
 * Cuts growing text into paragraphs that never change again once the next one has begun: people read them more easily
 * than a wall of words, and only the last one has to be laid out anew.
 */
export function paragraphsOf(text: string): string[] {
  const paragraphs: string[] = [];
  let start = 0;
  while (text.length - start > LENGTH) {
    SENTENCE_END.lastIndex = start + LENGTH;
    const end = SENTENCE_END.exec(text);
    // Speech without an end of a sentence has to be cut somewhere.
    const cut = end && end.index < start + 5 * LENGTH ? SENTENCE_END.lastIndex : start + 5 * LENGTH;
    if (cut >= text.length) break;
    paragraphs.push(text.slice(start, cut));
    start = cut;
  }
  return [...paragraphs, text.slice(start)];
}
