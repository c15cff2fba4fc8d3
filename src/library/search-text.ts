import type { Recording } from '../core';
import { contains } from '../core/text/marked-text';

/** The place of the first match in what the recording says, or its beginning. */
export function snippetOf({ summary, transcript_preview }: Recording, words: string): string {
  const text = [summary, transcript_preview].find((one) => contains(one, words)) ?? (summary || transcript_preview);
  if (!text) return '';
  const match = text.toLowerCase().indexOf(words.toLowerCase());
  if (match < 0) return `${text.slice(0, 40)}…`;
  return `${match > 12 ? '…' : ''}${text.slice(Math.max(0, match - 12), match + 28)}…`;
}
