import { saveItem, storedKeys } from './storage';

/**
 * Copies of what the service has, and traces of what was looked at. They go with their user, and are named here: who leaves may never
 * have opened what they belong to, and that part of the page may not even have come.
 */
const COPIES = [
  'kx_list_cache_v1', 'kx_active_cache_v1', 'kx_last_active_id', 'kx_mem_cache_v1', 'kx7.memCache.v1', 'od_ag_cache_v1', 'od_text_history',
  'kx_recent_searches', 'kx_draft_ages', 'kx_sent_drafts',
];
/** There is one for each advice. */
const REFLECTED = 'kx_refl_';
/** The sound that a user has kept on the device. */
export const KEPT_AUDIO = 'kx_audio_db';

export function forgetCopies(): void {
  for (const key of storedKeys()) if (COPIES.includes(key) || key.startsWith(REFLECTED)) saveItem(key, null);
  indexedDB.deleteDatabase(KEPT_AUDIO);
}
