/*
 * Asks the service for a translation and returns it trimmed, or throws.
 */
import { API, send, ServiceError, type AskOptions } from '../net';

/** Fails for an empty translation too. */
export async function translateText(text: string, from: string, to: string, options?: Omit<AskOptions, 'retries'>): Promise<string> {
  const reply = await send<{ translated?: string }>('POST', API.translateText, { text, source_lang: from, target_lang: to }, options);
  // A missing field and one of mere blanks both become '', which fails below.
  const translated = String(reply.translated ?? '').trim();
  if (!translated) throw new ServiceError('empty translation', 200);
  return translated;
}
