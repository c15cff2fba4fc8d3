import { loadJson, saveJson } from '../net';

/** The user's settings for all kinds of translation. */
interface TalkConfig {
  /** The languages of a conversation: the user's and the other person's. */
  langMe: string;
  langThem: string;
  /** Subtitles only: translations are never spoken automatically. */
  subOnly: boolean;
  outThem: string;
  outMe: string;
  /** A key of `VOICES`. */
  voice: string;
  speed: number;
  archiveConv: string;
  archiveListen: string;
  /** Source and target language of a lecture. */
  listenSrc: string;
  listenDst: string;
  /** Used by the settings page alone. */
  flipMode?: 'auto' | 'ptt';
}

const KEY = 'od_talk_cfg';

const DEFAULTS: TalkConfig = {
  langMe: 'zh',
  langThem: 'en',
  subOnly: false,
  outThem: 'phones',
  outMe: 'speaker',
  voice: 'default',
  speed: 1,
  archiveConv: 'auto',
  archiveListen: 'auto',
  listenSrc: 'en',
  listenDst: 'zh',
};

export const talkConfig: TalkConfig = load();

function load(): TalkConfig {
  const config = { ...DEFAULTS, ...loadJson<Partial<TalkConfig>>(KEY) };
  // Earlier versions had other modes of archiving.
  const earlier = (['archiveConv', 'archiveListen'] as const).filter((field) => config[field] && config[field] !== 'auto');
  for (const field of earlier) config[field] = 'auto';
  if (earlier.length > 0) saveJson(KEY, config);
  return config;
}

export function changeTalkConfig(change: Partial<TalkConfig>): void {
  Object.assign(talkConfig, change);
  // Another window may have changed other fields.
  saveJson(KEY, { ...talkConfig, ...loadJson<Partial<TalkConfig>>(KEY), ...change });
}

interface Voice {
  v: string;
  nm: string;
  sub: string;
  /** The name of the voice at the speech service. */
  tts: string;
  sample: string;
}

export const VOICES: readonly [Voice, ...Voice[]] = [
  { v: 'default', nm: '晓晨 · 女声', sub: '中文自然 · 英文流利', tts: 'longxiaochun', sample: '你好，这是译文播报的声音。' },
  { v: 'male', nm: '云帆 · 男声', sub: '沉稳 · 商务', tts: 'longcheng', sample: '你好，这是译文播报的声音。' },
  { v: 'en', nm: 'Ava · English', sub: '英文原生口音', tts: 'loongstella', sample: 'Hello, this is your translation voice.' },
];

export function currentVoice(): Voice {
  return VOICES.find(({ v }) => v === talkConfig.voice) ?? VOICES[0];
}

export const voiceName = () => currentVoice().nm;
