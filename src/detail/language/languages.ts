import { isArchivedTranslation, type Recording } from '../../core';
import { offeredLanguages } from '../../core/ui/languages';

// In which language a recording is read. One choice holds for all of it; without one, its words stand as they were
// spoken and its minutes as they were written, in Chinese.

export const MINUTES_LANGUAGE = 'zh';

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

/** An archived translation stands in both of its languages already. */
export function chosenLanguage(record: Recording): string | undefined {
  if (isArchivedTranslation(record)) return undefined;
  return offeredLanguages.find(({ code }) => code === record.metadata?.view_lang)?.code;
}
