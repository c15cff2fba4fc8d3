import type { Recording } from '../core';
import { contains } from '../core/text/marked-text';

/** An excerpt around the first match in summary or preview, or their beginning. */
export function snippetOf({ summary, transcript_preview }: Recording, query: string): string {
  const text = [summary, transcript_preview].find((one) => contains(one, query)) ?? (summary || transcript_preview);
  if (!text) return '';
  const match = text.toLowerCase().indexOf(query.toLowerCase());
  if (match < 0) return `${text.slice(0, 40)}…`;
  return `${match > 12 ? '…' : ''}${text.slice(Math.max(0, match - 12), match + 28)}…`;
}
