import { ERRORS, isChinese } from './task';

// Corrections of what shells report about an import.

/** Some phones report a file without a name. */
export const fileName = (file: { name?: string }) => file.name || 'recording.media';

/** Older shells send the text "null" for a missing id. */
export function normalizeRecordId(value: unknown): string {
  const id = String(value ?? '').trim();
  return id === 'null' || id === 'undefined' ? '' : id;
}

/** The text for a failure in the shell, whose own message may be technical. */
export function humanImportError(category?: string, message?: string): string {
  if (category === 'no_audio_track') return ERRORS.noAudio;
  if (!message || message === 'null' || message === 'undefined') return '';
  if (/no valid speech|no_valid_speech|empty transcript/i.test(message)) return ERRORS.noSpeech;
  return isChinese(message) ? message : ERRORS.noContent;
}
