/** Letters that are still becoming a Chinese word are no query; but many phones mark every word so until it is left. */
export const PAUSE_IN_WORD_MS = 1200;
