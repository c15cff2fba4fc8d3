// Detects the language of a text by its letters and its most frequent words.

const KANA = /[\u3040-\u30FF]/;
const HANGUL = /[\uAC00-\uD7A3]/;
const THAI = /[\u0E00-\u0E7F]/;
const CYRILLIC = /[\u0400-\u04FF]/;
const UKRAINIAN = /[іїєґ]/i;
const IDEOGRAPHS = /[\u4E00-\u9FFF]/g;
const LATIN = /[a-z]/gi;
/** Letters that Vietnamese shares with no other language here. */
const VIETNAMESE = /[ạảấầẩẫậắằẳẵặẹẻẽếềểễệịỉọỏốồổỗộớờởỡợụủứừửữựỳỵỷỹđơư]/i;
/** One sentence with such a letter proves that the language isn't English. */
const TELLING = /[ñ¿¡ßłąężźæøåạảấầẩẫậắằẳẵặẹẻẽếềểễệịỉọỏốồổỗộớờởỡợụủứừửữựỳỵỷỹơư]/i;

const LETTERS: [letters: RegExp, points: { [language: string]: number }][] = [
  [/[ñ¿¡]/, { es: 2 }],
  [/[àâçèêëîïôùûœ]/i, { fr: 2 }],
  [/[äöüß]/, { de: 2 }],
  [/[ãõ]/i, { pt: 2 }],
  [/ç/i, { pt: 1 }],
  [/[ìò]/i, { it: 2 }],
  [/[łąężź]/i, { pl: 2 }],
  [/[æø]/i, { da: 2 }],
  [/å/i, { sv: 1, da: 1 }],
  [/å.*[äö]|[äö].*å/is, { sv: 1 }],
];

/** With equal scores, the first language wins. */
const WORDS: { [language: string]: string[] } = {
  es: ['el', 'los', 'las', 'que', 'es', 'por', 'para', 'una', 'de la'],
  fr: ['le', 'les', 'des', 'est', 'vous', 'nous', 'une', 'pour', 'dans'],
  de: ['der', 'die', 'das', 'und', 'ist', 'nicht', 'sie', 'ein', 'mit'],
  pt: ['o', 'os', 'uma', 'não', 'são', 'do', 'da', 'em', 'com'],
  it: ['il', 'lo', 'che', 'di', 'non', 'per', 'sono', 'con', 'della'],
  nl: ['het', 'een', 'van', 'niet', 'ik', 'je', 'met', 'voor', 'zijn'],
  pl: ['nie', 'jest', 'się', 'że', 'czy', 'ale', 'jak'],
  da: ['og', 'ikke', 'jeg', 'det', 'er', 'til', 'hvad'],
  sv: ['och', 'är', 'inte', 'jag', 'att', 'på', 'som', 'för'],
  id: ['yang', 'dan', 'tidak', 'ini', 'itu', 'dengan', 'untuk', 'saya', 'ada'],
  vi: ['không', 'của', 'là', 'và', 'có', 'được', 'người', 'này'],
};

/** The language of a script that only one language uses. */
function ownScript(text: string): string {
  if (KANA.test(text)) return 'ja';
  if (HANGUL.test(text)) return 'ko';
  if (THAI.test(text)) return 'th';
  if (CYRILLIC.test(text)) return UKRAINIAN.test(text) ? 'uk' : 'ru';
  return '';
}

const count = (text: string, letters: RegExp) => text.match(letters)?.length ?? 0;

/**
 * The language of an unfinished sentence, when its script is proof; otherwise empty. Latin letters are none: the first guess of
 * a recogniser at another language may be an English word.
 */
export function fastLanguage(text: string): string {
  const own = ownScript(text) || (VIETNAMESE.test(text) ? 'vi' : '');
  return own || (count(text, LATIN) === 0 && count(text, IDEOGRAPHS) >= 4 ? 'zh' : '');
}

/** The language of a sentence; empty without letters. */
export function detectLanguage(text: string): string {
  const own = ownScript(text);
  if (own) return own;
  const [ideographs, latin] = [count(text, IDEOGRAPHS), count(text, LATIN)];
  if (ideographs + latin === 0) return '';
  if (ideographs >= latin) return 'zh';
  return VIETNAMESE.test(text) ? 'vi' : latinLanguage(text);
}

function latinLanguage(text: string): string {
  const words = ` ${text.toLowerCase()} `;
  // English needs no proof; another language needs a score of 2.
  let [best, bar] = ['en', 1];
  for (const [language, own] of Object.entries(WORDS)) {
    const letters = LETTERS.reduce((sum, [pattern, points]) => sum + (pattern.test(text) ? (points[language] ?? 0) : 0), 0);
    const score = letters + own.filter((word) => words.includes(` ${word} `)).length;
    if (score > bar) [best, bar] = [language, score];
  }
  return best;
}

export const isTelling = (text: string) => TELLING.test(text);
