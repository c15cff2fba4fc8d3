import { languages } from '../core/ui/languages';

interface TalkLanguage {
  v: string;
  /** The name in the language itself. */
  nm: string;
  /** For narrow places. */
  short: string;
}

const SHORT: { [code: string]: string } = {
  zh: '中', en: 'EN', ja: '日', es: '西', fr: '法', de: '德', pt: '葡', id: '印尼',
  ko: '韩', ru: '俄', it: '意', th: '泰', nl: '荷', ms: '马来', vi: '越', pl: '波', da: '丹', uk: '乌', sv: '瑞典',
};

/** Including languages that can't be chosen: they may be detected. */
const known: TalkLanguage[] = languages.map(({ code, nativeName }) => ({ v: code, nm: nativeName, short: SHORT[code] ?? code }));

export const talkLanguages = known.filter((_, place) => languages[place]!.enabled);

export const AUTOMATIC: TalkLanguage = { v: 'auto', nm: '自动检测', short: '自动' };

export function languageOf(code: string): TalkLanguage {
  if (code === 'auto') return AUTOMATIC;
  return known.find(({ v }) => v === code) ?? known[0]!;
}

/** The Chinese name. */
export function chineseName(code: string): string {
  return languages.find((entry) => entry.code === code)?.zhName ?? languageOf(code).nm;
}

/** The shortest Chinese name: 中↔英. */
export function chineseShort(code: string): string {
  return code === 'en' ? '英' : languageOf(code).short;
}
