/**
 * Supplies the short instructions for the push-to-talk keys by language code. `hold`, `listen` and
 * `cancel` follow the state of a key, while `guide` is a template whose `{k}` the caller replaces.
 */
interface HoldTexts {
  hold: string;
  listen: string;
  cancel: string;
  /** `{k}` stands for the name of the key. */
  guide: string;
}

const ENGLISH: HoldTexts = {
  hold: 'Hold to speak',
  listen: 'Listening · Release to translate',
  cancel: 'Release to cancel',
  guide: 'Hold the “{k}” key and speak — it translates for both of us.',
};

/** Each key has texts in the language of its speaker. */
const TEXTS: { [language: string]: HoldTexts } = {
  zh: { hold: '按住说话', listen: '正在收音 · 松开即译', cancel: '松开手指，取消发送', guide: '' },
  en: ENGLISH,
  ja: {
    hold: '長押しで話す',
    listen: '聞き取り中 · 離すと翻訳',
    cancel: '離すとキャンセル',
    guide: '「{k}」を長押しして話してください。二人の会話を翻訳します。',
  },
  es: {
    hold: 'Mantén pulsado y habla',
    listen: 'Escuchando · Suelta para traducir',
    cancel: 'Suelta para cancelar',
    guide: 'Mantén pulsada la tecla “{k}” y habla.',
  },
  fr: {
    hold: 'Maintenez pour parler',
    listen: 'Écoute… Relâchez pour traduire',
    cancel: 'Relâchez pour annuler',
    guide: 'Maintenez la touche « {k} » et parlez.',
  },
  de: {
    hold: 'Zum Sprechen halten',
    listen: 'Höre zu — Loslassen übersetzt',
    cancel: 'Loslassen bricht ab',
    guide: 'Halten Sie die Taste „{k}“ gedrückt und sprechen Sie.',
  },
};

/**
 * A code without an entry, such as `ko`, gets the English texts. The match is exact, so `en-US`
 * takes the fallback too. Callers share the returned object and must not change it.
 */
export const holdTexts = (language: string): HoldTexts => TEXTS[language] ?? ENGLISH;
