import type { Page } from '@playwright/test';
import { toneOf } from '../local/service/tones';

/** Each word takes this long, the gap after it included. */
export const WORD_MS = 240;

/** Gives the page a microphone into which `speak` says words of the tone language. */
export async function giveVoice(page: Page): Promise<void> {
  await page.addInitScript(() => {
    let context: AudioContext | undefined;
    let microphone: MediaStreamAudioDestinationNode;
    let beganAt = 0;
    const open = () => {
      if (context) return context;
      context = new AudioContext();
      microphone = context.createMediaStreamDestination();
      return context;
    };
    navigator.mediaDevices.getUserMedia = async () => {
      await open().resume();
      return microphone.stream.clone();
    };
    Object.assign(window, {
      speakTones(tones: number[], wordMs: number) {
        const { sampleRate } = open();
        const samplesOf = (ms: number) => Math.round((ms / 1000) * sampleRate);
        // People pause between pressing a key and speaking, and before they release it.
        const breath = samplesOf(100);
        const sound = new AudioBuffer({ length: breath + samplesOf(tones.length * wordMs + 60), sampleRate });
        const samples = sound.getChannelData(0);
        tones.forEach((frequency, index) => {
          const start = breath + samplesOf(index * wordMs);
          const step = (2 * Math.PI * frequency) / sampleRate;
          for (let at = 0; at < samplesOf(wordMs - 80); at++) samples[start + at] = 0.5 * Math.sin(at * step);
        });
        // One sound for all words: a busy machine would start separate ones late, and cut them short.
        const speaker = new AudioBufferSourceNode(context!, { buffer: sound });
        speaker.connect(microphone);
        speaker.start();
        beganAt = context!.currentTime + breath / sampleRate;
        return new Promise((resolve) => speaker.addEventListener('ended', resolve));
      },
      spokenMs: () => (context!.currentTime - beganAt) * 1000,
    });
  });
}

interface Speaker {
  speakTones(tones: number[], wordMs: number): Promise<void>;
  /** The time since the first word of the last speech. */
  spokenMs(): number;
}

const say = (page: Page, tones: number[], wordMs: number) =>
  page.evaluate(([sounds, ms]) => (window as unknown as Speaker).speakTones(sounds, ms), [tones, wordMs] as const);

/** Resolves when the last word is said. */
export const speak = (page: Page, words: number[]): Promise<void> => say(page, words.map(toneOf), WORD_MS);

/** Resolves in the middle of this word of a running `speak`. The first word is 1. */
export async function reachWord(page: Page, word: number): Promise<void> {
  await page.waitForFunction((ms) => (window as unknown as Speaker).spokenMs() >= ms, (word - 0.5) * WORD_MS);
}

/** A pause of the speaker, measured by the audio's own clock. */
export const keepSilent = (page: Page, ms: number): Promise<void> => say(page, [0], ms);
