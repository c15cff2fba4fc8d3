import { isArchivedTranslation, recordings, type Recording } from '../../core';
import { inTurn } from '../../core/records/in-turn';
import { offeredLanguages } from '../../core/ui/languages';
import { API, send, whenUserLeaves } from '../../net';
import { changeMetadata } from '../save-metadata';
import { repaintInPlace } from '../transcript/scroll-position';

// The display language of a recording. One choice holds for minutes and transcript. Without a choice, the transcript is
// shown in the spoken language and the minutes in Chinese, as they were written.

export type Side = 'minutes' | 'transcript';

const SAMPLE_LENGTH = 2000;

/** The spoken language, guessed from the characters: Chinese or English. */
export function spokenLanguage({ segments, transcript = '' }: Recording): string {
  let text = segments?.length ? '' : transcript;
  for (const segment of segments ?? []) {
    if (text.length >= SAMPLE_LENGTH) break;
    text += segment.text;
  }
  text = text.slice(0, SAMPLE_LENGTH);
  const chinese = text.match(/[\u4e00-\u9fff]/g)?.length ?? 0;
  return !text || chinese >= 0.3 * text.length ? 'zh' : 'en';
}

export const ownLanguage = (record: Recording, side: Side) => (side === 'transcript' ? spokenLanguage(record) : 'zh');

/** Choices that the service doesn't have yet, by recording. A refreshed record doesn't contain them. */
const unsaved = new Map<string, string | undefined>();

export function languageOf(record: Recording, side: Side): string {
  const { id, metadata } = record;
  const chosen = unsaved.has(id) ? unsaved.get(id) : metadata?.view_lang;
  // An archived translation shows both of its languages anyway.
  const isOffered = !isArchivedTranslation(record) && offeredLanguages.some(({ code }) => code === chosen);
  return isOffered ? chosen! : ownLanguage(record, side);
}

export const isTranslated = (record: Recording, side: Side) => languageOf(record, side) !== ownLanguage(record, side);

/** Changes the display language of this recording at once, and stores it. Without `lang`, the originals are shown. */
export function chooseLanguage({ id }: Recording, lang?: string): void {
  unsaved.set(id, lang);
  void saveLanguage(id);
  repaintInPlace();
}

/** Stores an unsaved choice. False when that failed: the choice then holds until the page is closed. */
export const saveLanguage = async (id: string): Promise<boolean> =>
  !unsaved.has(id) || inTurn(id, () => sendChoice(id)).then(() => true, () => false);

async function sendChoice(id: string): Promise<void> {
  // An earlier turn may have sent the last choice.
  if (!unsaved.has(id)) return;
  const view_lang = unsaved.get(id);
  if (view_lang) await send('POST', API.recordViewLanguage(id), { lang: view_lang });
  else await changeMetadata(id, () => ({ view_lang }));
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, view_lang } }));
  if (unsaved.get(id) === view_lang) unsaved.delete(id);
}

whenUserLeaves(() => unsaved.clear());
