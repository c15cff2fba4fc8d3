import { loadJson, saveJson } from '../net';

/** The user's choices for all kinds of translation, stored as one object. */
interface TalkConfig {
  /** What the user speaks in a conversation, and what the other person does. */
  langMe: string;
  langThem: string;
  /** Translations are shown and never spoken by themselves. */
  subOnly: boolean;
  outThem: string;
  outMe: string;
  /** A key of `VOICES`. */
  voice: string;
  speed: number;
  archiveConv: string;
  archiveListen: string;
  /** What is heard when listening along, and what it is translated into. */
  listenSrc: string;
  listenDst: string;
  /** Kept for the settings page. */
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
  // Older versions could ask before archiving, or never do it.
  let migrated = false;
  for (const field of ['archiveConv', 'archiveListen'] as const) {
    if (!config[field] || config[field] === 'auto') continue;
    config[field] = 'auto';
    migrated = true;
  }
  if (migrated) saveJson(KEY, config);
  return config;
}

export function changeTalkConfig(change: Partial<TalkConfig>): void {
  Object.assign(talkConfig, change);
  // Another window may have changed something else.
  saveJson(KEY, { ...talkConfig, ...loadJson<Partial<TalkConfig>>(KEY), ...change });
}

interface Voice {
  v: string;
  nm: string;
  sub: string;
  /** The speech service's own name for it. */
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
