import { isArchivedTranslation, recordings, type Recording } from '../../core';
import { inTurn } from '../../core/records/in-turn';
import { offeredLanguages } from '../../core/ui/languages';
import { API, send, whenUserLeaves } from '../../net';
import { saveMetadata } from '../save-metadata';
import { repaint } from '../shown';

// In which language a recording is read. One choice holds for all of it; without one, its words stand as they were
// spoken and its minutes as they were written, in Chinese.

export type Side = 'minutes' | 'transcript';

const LOOKED_AT = 2000;

/** The language that was spoken, as far as its letters tell: Chinese or English. */
export function spokenLanguage({ segments, transcript = '' }: Recording): string {
  let text = segments?.length ? '' : transcript;
  for (const segment of segments ?? []) {
    if (text.length >= LOOKED_AT) break;
    text += segment.text ?? '';
  }
  text = text.slice(0, LOOKED_AT);
  const chinese = text.match(/[\u4e00-\u9fff]/g)?.length ?? 0;
  return !text || chinese >= 0.3 * text.length ? 'zh' : 'en';
}

export const ownLanguage = (record: Recording, side: Side) => (side === 'transcript' ? spokenLanguage(record) : 'zh');

/** Choices that the service hasn't taken in: a record that is read again meanwhile doesn't know of them. */
const unsaved = new Map<string, string | undefined>();

export function languageOf(record: Recording, side: Side): string {
  const { id, metadata } = record;
  const chosen = unsaved.has(id) ? unsaved.get(id) : metadata?.view_lang;
  // An archived translation stands in both of its languages already.
  const isReadIn = !isArchivedTranslation(record) && offeredLanguages.some(({ code }) => code === chosen);
  return isReadIn ? chosen! : ownLanguage(record, side);
}

export const isTranslated = (record: Recording, side: Side) => languageOf(record, side) !== ownLanguage(record, side);

/** Holds for this recording alone, at once; the service keeps it for the next time. Without `lang` each side stands in its own. */
export function chooseLanguage({ id }: Recording, lang?: string): void {
  unsaved.set(id, lang);
  void saveLanguage(id);
  repaint();
}

const saving = new Map<string, Promise<boolean>>();

/** Tells the service of a choice that it doesn't know yet. What can't be saved (false) still holds for as long as the page lives. */
export function saveLanguage(id: string): Promise<boolean> {
  const saved = saving.get(id) ?? sendChoices(id).finally(() => saving.delete(id));
  saving.set(id, saved);
  return saved;
}

/** One after another: on a bad line, the choice before would overtake the last one. */
async function sendChoices(id: string): Promise<boolean> {
  while (unsaved.has(id)) {
    const lang = unsaved.get(id);
    const isSaved = await sendChoice(id, lang).then(() => true, () => false);
    if (unsaved.get(id) !== lang) continue;
    if (!isSaved) return false;
    unsaved.delete(id);
  }
  return true;
}

async function sendChoice(id: string, view_lang: string | undefined): Promise<void> {
  if (!view_lang) return saveMetadata(id, () => ({ view_lang }));
  await inTurn(id, () => send('POST', API.recordViewLanguage(id), { lang: view_lang }));
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, view_lang } }));
}

whenUserLeaves(() => unsaved.clear());
