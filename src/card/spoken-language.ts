import { detectLanguage } from '../translation';

/** The language of a text, as the translation tells it; "" when it can't. */
export const languageOf = detectLanguage;
