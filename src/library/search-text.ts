import { html, type TemplateResult } from 'lit-html';
import type { Recording } from '../core';

/** The text cut at every occurrence of the words: what matches stands at the odd places. */
export function splitAtMatches(text: string, words: string): string[] {
  if (!words) return [text];
  return text.split(new RegExp(`(${words.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'gi'));
}

export function highlighted(text: string, words: string): (string | TemplateResult)[] {
  return splitAtMatches(text, words).map((piece, index) => (index % 2 ? html`<mark class="kx-rl-hl">${piece}</mark>` : piece));
}

/** The place of the first match in what the recording says, or its beginning. */
export function snippetOf({ summary, transcript_preview }: Recording, words: string): string {
  const text = summary || transcript_preview;
  if (!text) return '';
  const match = text.toLowerCase().indexOf(words.toLowerCase());
  if (match < 0) return `${text.slice(0, 40)}…`;
  return `${match > 12 ? '…' : ''}${text.slice(Math.max(0, match - 12), match + 28)}…`;
}

/** Whether a recording held on the device matches, for searching without a network. */
export function matches({ title, transcript, summary, tags, metadata }: Recording, words: string): boolean {
  const places = [title, transcript, summary, tags?.join(' '), metadata?.people && JSON.stringify(metadata.people)];
  return places.some((place) => place?.toLowerCase().includes(words.toLowerCase()));
}
