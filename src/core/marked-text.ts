import { html, type TemplateResult } from 'lit-html';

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

export function contains(text: unknown, words: string): boolean {
  return String(text ?? '').toLowerCase().includes(words.toLowerCase());
}

/** The first 80 characters, as a line below a title shows them; none is cut in half. */
export function beginning(text: unknown): string {
  return /^.{0,80}/su.exec(String(text ?? ''))![0];
}
