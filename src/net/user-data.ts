import { saveItem, storedKeys } from './storage';

/**
 * Caches and histories of a user, removed when they leave. They are listed here because the feature that wrote them may
 * not be loaded at that moment.
 */
const COPIES = [
  'kx_list_cache_v1', 'kx_active_cache_v1', 'kx_last_active_id', 'kx_mem_cache_v1', 'kx7.memCache.v1', 'od_ag_cache_v1', 'od_text_history',
  'kx_recent_searches', 'kx_draft_ages',
];
/** One entry for each piece of advice. */
const REFLECTED = 'kx_refl_';
/** Database of recordings that the user keeps for offline listening. */
export const KEPT_AUDIO = 'kx_audio_db';

export function forgetCopies(): void {
  for (const key of storedKeys()) if (COPIES.includes(key) || key.startsWith(REFLECTED)) saveItem(key, null);
  indexedDB.deleteDatabase(KEPT_AUDIO);
}
