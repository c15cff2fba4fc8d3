// Recognised speech comes in pieces. These rules put them together as a person would write them.

const ENDS_WITHOUT_SPACE = /[\u2E80-\u9FFF\uFF01-\uFF60]$/;
/** A word that the recogniser has cut after its first letter; "a" and "I" are words. */
const CUT_WORD = /(^|\s)[b-hj-z]$/i;

export function odJoinSeg(one = '', other = ''): string {
  const [a, b] = [one.trim(), other.trim()];
  if (!a || !b) return a || b;
  const close = ENDS_WITHOUT_SPACE.test(a) || (CUT_WORD.test(a) && /^[a-z]/i.test(b));
  return close ? a + b : `${a} ${b}`;
}

export function odCleanSeg(text: string): string {
  return text.replace(/[\r\n]+/g, ' ').replace(/ {2,}/g, ' ');
}
