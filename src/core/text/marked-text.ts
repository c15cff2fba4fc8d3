import { html, type TemplateResult } from 'lit-html';

/** Characters before what was found: enough to tell what it is about, few enough to leave it on the screen. */
const LEAD = 12;

/** The text cut at every occurrence of the words, whatever their case: what matches stands at the odd places. */
export function splitAtMatches(text: string, words: string): string[] {
  if (!words) return [text];
  return text.split(new RegExp(`(${words.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'gi'));
}

/** The text with every occurrence of the words marked. */
export function markedText(text: unknown, words: string): TemplateResult {
  const pieces = splitAtMatches(String(text ?? ''), words);
  // Set apart, so that text in another direction doesn't turn around what follows it.
  return html`<bdi>${pieces.map((piece, index) => (index % 2 ? html`<mark class="kx-rl-hl kx-gsearch-hl">${piece}</mark>` : piece))}</bdi>`;
}

/** The place where the words stand in the first text that has them, as a line below a title shows it; else how the first text begins. */
export function excerpt(texts: (string | undefined)[], words: string): string {
  const text = texts.find((one) => contains(one, words));
  const place = text ? text.toLowerCase().indexOf(words.toLowerCase()) : 0;
  return place > LEAD ? `…${beginning(text!.slice(place - LEAD).replace(/^[\udc00-\udfff]/, ''))}` : beginning(text ?? texts.find(Boolean));
}

export function contains(text: unknown, words: string): boolean {
  return String(text ?? '').toLowerCase().includes(words.toLowerCase());
}

/** The first 80 characters, as a line below a title shows them; none is cut in half. */
export function beginning(text: unknown): string {
  return /^.{0,80}/su.exec(String(text ?? ''))![0];
}
