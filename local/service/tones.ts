import type { Recogniser, Say } from './recogniser';

/**
 * A language of tones, which tests play into the microphone: each word is a short tone, none is repeated at once, and a pause
 * ends the sentence. Sound that the page loses or sends twice is visible in the recognised text.
 */
export const TONE_WORDS: { [language: string]: string[] } = {
  en: ['zero', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten', 'eleven'],
  zh: ['零', '一', '二', '三', '四', '五', '六', '七', '八', '九', '十', '百'],
};
export const toneOf = (word: number) => 500 + word * 200;

const WINDOW_SECONDS = 0.04;
const PAUSE_WINDOWS = 10;

export const sentenceOf = (words: number[], language: string) =>
  words.map((word) => (TONE_WORDS[language] ?? TONE_WORDS.en!)[word]).join(language === 'zh' ? '' : ' ');

export function listenForTones(sampleRate: number, finalMs: number, say: Say<number[]>): Recogniser {
  const windowSamples = Math.round(sampleRate * WINDOW_SECONDS);
  let rest: number[] = [];
  let words: number[] = [];
  let last = -1;
  let silent = 0;
  const finish = () => {
    if (words.length === 0) return;
    const sentence = words;
    words = [];
    last = -1;
    setTimeout(() => say(sentence, true), finalMs);
  };
  const take = (samples: number[]) => {
    const word = wordIn(samples, sampleRate);
    silent = word < 0 ? silent + 1 : 0;
    if (word >= 0 && word !== last) {
      words.push(word);
      say(words, false);
    }
    // A tone may be interrupted on a busy machine, and is still one word.
    if (word >= 0) last = word;
    if (silent === PAUSE_WINDOWS) finish();
  };
  return {
    hear(audio) {
      for (let at = 0; at + 1 < audio.length; at += 2) rest.push(audio.readInt16LE(at));
      while (rest.length >= windowSamples) {
        take(rest.slice(0, windowSamples));
        rest = rest.slice(windowSamples);
      }
    },
    end: finish,
  };
}

/** The word whose tone dominates the sound; -1 for silence, and for the start and end of a tone. */
function wordIn(samples: number[], sampleRate: number): number {
  const energy = samples.reduce((sum, sample) => sum + sample * sample, 0);
  if (energy / samples.length < 200 ** 2) return -1;
  const shares = TONE_WORDS.en!.map((_, word) => (2 * powerAt(toneOf(word), samples, sampleRate)) / (samples.length * energy));
  const strongest = shares.indexOf(Math.max(...shares));
  return shares[strongest]! > 0.6 ? strongest : -1;
}

function powerAt(frequency: number, samples: number[], sampleRate: number): number {
  const step = 2 * Math.cos((2 * Math.PI * frequency) / sampleRate);
  let before = 0;
  let now = 0;
  for (const sample of samples) [before, now] = [now, sample + step * now - before];
  return now * now + before * before - step * now * before;
}
