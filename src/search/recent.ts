import { loadJson, saveItem, saveJson } from '../net';

const KEY = 'kx_recent_searches';
const KEPT = 5;

/** The user's last searches, newest first. */
export function recentSearches(): string[] {
  const stored = loadJson<unknown>(KEY);
  return Array.isArray(stored) ? stored.filter((query) => typeof query === 'string').slice(0, KEPT) : [];
}

export function remember(query: string): void {
  saveJson(KEY, [query, ...recentSearches().filter((other) => other !== query)].slice(0, KEPT));
}

export function forget(query: string): void {
  saveJson(KEY, recentSearches().filter((other) => other !== query));
}

export function forgetAll(): void {
  saveItem(KEY, null);
}
