import type { Page } from '@playwright/test';
import { toneOf } from '../local/service/tones';

/** Each word takes this long, the gap after it included. */
export const WORD_MS = 240;

/** Gives the page a microphone into which `speak` says words of the tone language. */
export async function giveVoice(page: Page): Promise<void> {
  await page.addInitScript(() => {
    let context: AudioContext | undefined;
    let microphone: MediaStreamAudioDestinationNode;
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
        const { currentTime } = open();
        tones.forEach((frequency, index) => {
          const oscillator = new OscillatorNode(context!, { frequency });
          const volume = new GainNode(context!, { gain: 0.5 });
          oscillator.connect(volume).connect(microphone);
          const start = currentTime + 0.02 + (index * wordMs) / 1000;
          oscillator.start(start);
          oscillator.stop(start + (wordMs - 80) / 1000);
        });
        return new Promise((resolve) => setTimeout(resolve, tones.length * wordMs + 20));
      },
    });
  });
}

/** Resolves when the last word is said. */
export function speak(page: Page, words: number[]): Promise<void> {
  return page.evaluate(
    ([tones, wordMs]) => (window as unknown as { speakTones(tones: number[], wordMs: number): Promise<void> }).speakTones(tones, wordMs),
    [words.map(toneOf), WORD_MS] as const,
  );
}
