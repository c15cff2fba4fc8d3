import { whenUserLeaves } from '../net';

/** Holds the sound that a user has kept on the device; only an older surface opens it. */
export const KEPT_AUDIO = 'kx_audio_db';

// Also when that surface hasn't been shown since the last start.
whenUserLeaves(() => void indexedDB.deleteDatabase(KEPT_AUDIO));
