/*
 * Turns the raw fields of a step into short texts for its row and its sheet.
 */
import type { Step } from '../../core/answers/progress';

export function markOf({ output, isPending }: Step): string {
  // An empty output still counts as finished; only undefined means running.
  if (output === undefined) return '进行中';
  return isPending ? '待批准' : '已完成';
}

/** The arguments of a call. Empty while their JSON is incomplete. */
export function argumentsOf(args = ''): { [name: string]: unknown } {
  try {
    const read: unknown = JSON.parse(args || '{}');
    return read && typeof read === 'object' ? (read as { [name: string]: unknown }) : {};
  } catch {
    return {};
  }
}

/**
 * {"to":"A","n":2,"x":3} becomes "to: A · n: 2".
 */
export const argumentsInShort = (args?: string) =>
  Object.entries(argumentsOf(args))
    .slice(0, 2)
    .map(([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value ?? '')}`)
    .join(' · ');
