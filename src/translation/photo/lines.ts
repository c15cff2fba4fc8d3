import { beginningOf } from '../../core';
import { API, send } from '../../net';
import { create } from '../../net/create';
import { textPair } from '../text/pair';
import { translateText } from '../translate-text';

/** One line of text in a picture. */
export interface PhotoLine {
  src: string;
  /** Empty when it couldn't be translated. */
  dst: string;
  translation_error: boolean;
}

const SAVED_LINES = 40;

/** The lines in reading order, each translated by itself: one that fails doesn't take the others along. */
export async function translatePicture(picture: string, signal: AbortSignal): Promise<PhotoLine[]> {
  const { sl, tl } = textPair;
  const body = { image_b64: picture.slice(picture.indexOf(',') + 1), source_lang: sl, target_lang: tl, mode: 'ocr_only' };
  const { items } = await send<{ items?: unknown }>('POST', API.translatePhoto, body, { signal });
  const sources = (Array.isArray(items) ? items : []).map((item) => String(item?.src ?? '').trim()).filter(Boolean);
  return Promise.all(sources.map(async (src) => {
    const dst = await translateText(src, sl, tl, { signal }).catch(() => '');
    return { src, dst, translation_error: !dst };
  }));
}

/** A picture that was translated whole is found again among the records. */
export function savePicture(lines: PhotoLine[]): void {
  if (lines.length === 0 || lines.some(({ translation_error }) => translation_error)) return;
  const { sl, tl } = textPair;
  const session = { kind: 'text', lang_pair: `${sl}:${tl}`, title: `📷 ${beginningOf(lines[0]!.dst, 26)}`, segments: lines.slice(0, SAVED_LINES) };
  // The translation is on screen; only the list lacks it.
  create(API.translateSessions, session).catch(() => undefined);
}
