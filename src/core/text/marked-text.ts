import { html, type TemplateResult } from 'lit-html';

/** Splits a text at each match, ignoring case. Matches have odd indexes. */
export function splitAtMatches(text: string, words: string): string[] {
  if (!words) return [text];
  return text.split(new RegExp(`(${words.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'gi'));
}

/** The text with all matches marked. */
export function markedText(text: unknown, words: string): TemplateResult {
  const pieces = splitAtMatches(String(text ?? ''), words);
  // `bdi` keeps right-to-left text from reordering its surroundings.
  return html`<bdi>${pieces.map((piece, index) => (index % 2 ? html`<mark class="kx-rl-hl kx-gsearch-hl">${piece}</mark>` : piece))}</bdi>`;
}

export function contains(text: unknown, words: string): boolean {
  return String(text ?? '').toLowerCase().includes(words.toLowerCase());
}

/** The first 80 characters, for one line below a title. */
export function beginning(text: unknown): string {
  return /^.{0,80}/su.exec(String(text ?? ''))![0];
}
