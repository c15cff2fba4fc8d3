/*
 * Connects the translation modules with the rest of the app, by exports and by functions on
 * `window`. `installTranslation` publishes those functions, starts the interpretation of
 * recordings and tries to save talks left on the device, at once and again on each return. When a
 * user leaves and the account is deleted, the talks of that user are forgotten. Saving and
 * forgetting first look for the stored item, so that their modules are loaded only when something
 * is left over.
 */
import { fetchAhead, publish } from '../core';
import { openSheet } from '../core/ui/sheet';
import { onReturn } from '../core/moments/on-return';
import { holdReload, loadItem, whenUserLeaves } from '../net';
import { measureLoudness } from './aloud/loudness';
import { unlockSound } from './aloud/playback';
import { readAloud } from './aloud/reading';
import { installInterpretation } from './interpretation';
import { odJoinSeg } from '../core/speech/join-segments';
import { talkLanguages } from './languages';
import { pickLanguage, pickVoice } from './pickers';
import { changeTalkConfig, talkConfig, voiceName } from './settings';
import { openTyping } from './text/open';

export { detectLanguage } from './interpretation/detect-language';
export { languageOf, talkLanguages } from './languages';
export { pickLanguage, pickVoice } from './pickers';
export { changeTalkConfig, talkConfig, voiceName } from './settings';
export { Interpreter } from './speech/interpreter';
export type { Pair } from './speech/subtitles';
export { to16k } from './speech/resample';
export { voiceButton } from './text/voice-button';
export { VoiceKey } from './text/voice-key';

/**
 * Still set after its sheet was closed in another way; the next `sheet` call then closes it once
 * more.
 */
let shownSheet: { close(): void } | undefined;

const talkUi = {
  /** A second sheet replaces the first. */
  sheet(content: Parameters<typeof openSheet>[1], wire?: (panel: HTMLElement, close: () => void) => void) {
    shownSheet?.close();
    const { element: el, close } = openSheet({ title: '' }, content);
    shownSheet = { close };
    // `wire` gets the inner panel, but the caller gets the whole element. It runs before the
    // return, so `close` is handed to it.
    wire?.(el.querySelector<HTMLElement>('.sheet')!, close);
    return { close, el };
  },
  pickLang: (title: string, sub: string, current: string, onPick: (code: string) => void, { auto = false } = {}) =>
    pickLanguage({ title, sub, current, auto }, onPick),
  pickVoice,
  langs: talkLanguages,
  voiceName,
};

/**
 * These are undefined until `installTranslation` has run, although the types don't show it.
 */
declare global {
  interface Window {
    __odTalkUI: typeof talkUi;
    /**
     * `get` hands out the settings object itself, so a write to one of its fields bypasses `set`.
     */
    __odTalkCfg: { get(): typeof talkConfig; set: typeof changeTalkConfig };
    __odTts(text: string, voice?: string, control?: HTMLElement, language?: string, options?: { queue?: boolean }): void;
    __odAudioUnlock: typeof unlockSound;
    __odJoinSeg: typeof odJoinSeg;
    __odTtsLoudnessGainForTest: typeof measureLoudness;
    __odOpenTextTranslation(options?: { prefill?: string }): void;
  }
}

/** Saves talks that were left on the device by a closed page or a missing network. */
async function saveLost(): Promise<void> {
  if (!loadItem('od_talk_unsaved')) return;
  // Without a module nothing is saved, and the stored item stays for the next attempt.
  await (await fetchAhead(() => import('./sessions/save-talk')))?.saveLostTalks();
}

async function forgetTalksOf(user: string): Promise<void> {
  if (!loadItem('od_talk_unsaved')) return;
  // Held before the import starts, so that no reload cuts the deletion short; `finally` releases
  // it after a failure too.
  const allowReload = holdReload('talks of a deleted account');
  await import('./sessions/kept-talks').then((talks) => talks.forgetTalksOf(user)).finally(allowReload);
}

export function installTranslation(): void {
  publish({
    __odTalkUI: talkUi,
    __odTalkCfg: { get: () => talkConfig, set: changeTalkConfig },
    __odTts: (text, voice, control, language, options) => void readAloud(text, { voice, control, language, ...options }),
    __odAudioUnlock: unlockSound,
    __odJoinSeg: odJoinSeg,
    __odTtsLoudnessGainForTest: measureLoudness,
    __odOpenTextTranslation: ({ prefill } = {}) => openTyping(prefill),
  });
  installInterpretation();
  void saveLost();
  onReturn(saveLost);
  // With an empty `deleted` the talks stay on the device.
  whenUserLeaves((deleted) => deleted && forgetTalksOf(deleted).catch(reportError));
}
