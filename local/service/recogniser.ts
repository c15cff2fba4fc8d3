import { SAMPLE } from './sample';

const SENTENCES = SAMPLE.split('\n');
const LETTERS_PER_PIECE = 5;

export type Say<Text = string> = (text: Text, final: boolean) => void;

export interface Recogniser {
  hear(audio: Buffer): void;
  /** Call it after the last audio. */
  end(): void;
}

/** Imitates a speech recogniser: the more audio arrives, the longer a sentence of the sample grows. */
export function listen(sampleRate: number, finalMs: number, say: Say): Recogniser {
  /** Half a second of audio adds a piece of text. */
  const bytesPerPiece = sampleRate;
  let heard = 0;
  let sentence = 0;
  let shown = 0;
  const finish = () => {
    const text = SENTENCES[sentence++ % SENTENCES.length]!;
    shown = 0;
    if (finalMs) setTimeout(() => say(text, true), finalMs);
    else say(text, true);
  };
  return {
    hear(audio) {
      heard += audio.length;
      if (heard < bytesPerPiece) return;
      heard = 0;
      shown += LETTERS_PER_PIECE;
      const text = SENTENCES[sentence % SENTENCES.length]!;
      if (shown >= text.length) finish();
      else say(text.slice(0, shown), false);
    },
    end() {
      if (shown > 0) finish();
    },
  };
}
