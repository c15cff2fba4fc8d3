import { plugin } from '../shell';

/** Keys also kept in the shell's backup store, because a web view can lose its own storage. */
export const MIRROR_KEYS = [
  'kestro_dfp', 'kestro_access', 'kestro_access_exp', 'kestro_refresh', 'kestro_refresh_exp', 'kestro_user',
  'kestro_consent', 'kx_raw_capture', 'kx_onboarded',
];

/** Caches and queued telemetry: the largest entries, removed when storage is full. */
const SPARE = ['kx_list_cache_v1', 'kx_active_cache_v1', 'od_ag_cache_v1', 'kx7.memCache.v1', 'kx_tel_queue_v1'];

/** The stored text; null when absent or when storage can't be read. */
export function loadItem(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Stores a text, or removes the key for null. False when storage refused (private mode, full). */
export function saveItem(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    if (SPARE.includes(key) || !SPARE.some(loadItem)) return false;
    for (const spare of SPARE) saveItem(spare, null);
    return saveItem(key, value);
  }
  if (MIRROR_KEYS.includes(key)) backUp(key, value ?? '');
  return true;
}

/** All stored keys; none where storage can't be read. */
export function storedKeys(): string[] {
  try {
    return Object.keys(localStorage);
  } catch {
    return [];
  }
}

/** Sends a value to the shell's backup store without waiting; "" means removed. */
export const backUp = (key: string, value: string): void => plugin('KestroNative').tell('setBackupItem', { key, value });

export function loadJson<T>(key: string): T | null {
  try {
    return JSON.parse(loadItem(key) ?? 'null') as T | null;
  } catch {
    return null;
  }
}

export function saveJson(key: string, value: unknown): boolean {
  return saveItem(key, JSON.stringify(value));
}
