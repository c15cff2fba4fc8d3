/**
 * Pause before searching for text that is still being composed. It may be unfinished pinyin, but many phones compose every
 * word until the field is left.
 */
export const PAUSE_IN_WORD_MS = 1200;
