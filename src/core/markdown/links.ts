const ALLOWED_ADDRESS = /^(https?:|mailto:|[/.#])/i;

/** Tags that earlier passes have made from markers within an address, with the markers to restore. */
const TYPED: { [tag: string]: string } = { code: '`', strong: '**', em: '*' };

/**
 * Turns [text](address) into links. Addresses that aren't allowed leave only their text. The input is escaped already. One
 * pass over the text, because a regular expression takes quadratic time on thousands of brackets.
 */
export function linkify(text: string): string {
  const addressEnd = nextOf(/[)\s]/g, text);
  let result = '';
  let done = 0;
  let labelFrom = 0;
  for (let bracket = text.indexOf(']'); bracket !== -1; bracket = text.indexOf(']', labelFrom)) {
    const opening = text.slice(labelFrom, bracket).indexOf('[');
    const start = labelFrom + opening;
    labelFrom = bracket + 1;
    if (opening === -1 || bracket === start + 1 || text[bracket + 1] !== '(') continue;
    const from = bracket + 2;
    const end = addressEnd(from);
    if (end === from || text[end] !== ')') continue;
    const label = text.slice(start + 1, bracket);
    const address = text.slice(from, end).replace(/<\/?(code|strong|em)>/g, (_, tag: string) => TYPED[tag]!);
    result += text.slice(done, start);
    result += ALLOWED_ADDRESS.test(address) ? `<a href="${address}" target="_blank" rel="noopener">${label}</a>` : label;
    done = labelFrom = end + 1;
  }
  return result + text.slice(done);
}

/** Finds the next match from a position. Positions must not decrease, so that no part is searched twice. */
function nextOf(pattern: RegExp, text: string): (from: number) => number {
  let found = -1;
  return (from) => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? text.length;
    }
    return found;
  };
}
