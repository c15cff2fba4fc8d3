import { beginningOf } from '../../core';
import { API, listOf, send } from '../../net';
import { create } from '../../net/create';
import { foundNothing } from '../../net/found-nothing';
import { textPair } from '../text/pair';
import { translateText } from '../translate-text';

/** One line of text in a picture. */
export interface PhotoLine {
  src: string;
  /** Empty after a failed translation. */
  dst: string;
}

const SAVED_LINES = 40;

/** The lines in reading order. Each is translated on its own, so that one failure leaves the others. */
export async function translatePicture(picture: string, signal: AbortSignal): Promise<PhotoLine[]> {
  const { sl, tl } = textPair;
  const body = { image_b64: picture.slice(picture.indexOf(',') + 1), source_lang: sl, target_lang: tl, mode: 'ocr_only' };
  const { items } = await send<{ items?: { src?: string }[] }>('POST', API.translatePhoto, body, { signal }).catch(foundNothing);
  const sources = listOf(items, { texts: ['src'] }).flatMap(({ src }) => src?.trim() || []);
  return Promise.all(sources.map(async (src) => ({ src, dst: await translateText(src, sl, tl, { signal }).catch(() => '') })));
}

/** Adds a picture to the saved translations, if all its lines are translated. */
export function savePicture(lines: PhotoLine[], { sl, tl }: typeof textPair, saved: () => void): void {
  if (lines.length === 0 || lines.some(({ dst }) => !dst)) return;
  const title = `📷 ${beginningOf(lines[0]!.dst, 26)}`;
  const segments = lines.slice(0, SAVED_LINES).map((line) => ({ ...line, translation_error: false }));
  const session = { kind: 'text', lang_pair: `${sl}:${tl}`, title, segments };
  // A failure is silent: only the list of saved translations lacks the picture.
  create(API.translateSessions, session).then(saved, () => undefined);
}
