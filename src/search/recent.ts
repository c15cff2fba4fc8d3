/*
 * Keeps the recent queries as one list under a single key.
 */
import { loadJson, saveItem, saveJson, textsOf } from '../net';

const KEY = 'kx_recent_searches';
const KEPT = 5;

/** The user's last searches, newest first. */
export const recentSearches = (): string[] => textsOf(loadJson(KEY));

/**
 * A repeated query moves to the front: `b` after `a, b, c` gives `b, a, c`.
 */
export function remember(query: string): void {
  saveJson(KEY, [query, ...recentSearches().filter((other) => other !== query)].slice(0, KEPT));
}

export function forget(query: string): void {
  saveJson(KEY, recentSearches().filter((other) => other !== query));
}

export function forgetAll(): void {
  saveItem(KEY, null);
}
