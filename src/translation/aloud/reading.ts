import { announce, beginningOf, on, toast } from '../../core';
import { beginSound } from '../../core/media';
import { API, fetchFile } from '../../net';
import { currentVoice, talkConfig } from '../settings';
import './aloud.css';
import { playElement, playSound, soundMayPlay } from './playback';

interface ReadOptions {
  /** The speech service's name of a voice; the chosen one without it. */
  voice?: string;
  /** Of the text. */
  language?: string;
  /** Waits for what is being read in place of interrupting it. */
  queue?: boolean;
  /** The control that asked: it shows that the voice is being made, and later that it speaks. */
  control?: HTMLElement;
}

interface Job extends ReadOptions {
  text: string;
  done: () => void;
}

const MAX_LETTERS = 1000;
const MAKING_MS = 8000;

let waiting: Job[] = [];
let current: AbortController | null = null;

/** Reads a text aloud. Resolves when it has been read, or when something else took its place. */
export function readAloud(text: string, options: ReadOptions = {}): Promise<void> {
  return new Promise((done) => {
    if (!options.queue) stopReading();
    waiting.push({ ...options, text, done });
    if (!current) void readNext();
  });
}

/** Silence at once: whoever speaks now must not be talked over. */
export function stopReading(): void {
  const dropped = waiting;
  waiting = [];
  current?.abort();
  current = null;
  for (const { done } of dropped) done();
}

// A voice belongs to the screen that it was asked for on.
on('view-entered', ({ view, previous }) => view !== previous && stopReading());

async function readNext(): Promise<void> {
  const job = waiting.shift();
  if (!job) return;
  beginSound(stopReading);
  const own = (current = new AbortController());
  const { control } = job;
  control?.classList.add('od-making');
  const made = () => control?.classList.remove('od-making');
  const tooLong = setTimeout(made, MAKING_MS);
  try {
    const speech = await requestSpeech(job, own.signal);
    made();
    control?.classList.add('od-speaking');
    await play(speech, job.language, own.signal);
  } catch {
    if (!own.signal.aborted) {
      toast('朗读暂不可用');
      announce(job.text, job.language);
    }
  }
  clearTimeout(tooLong);
  made();
  control?.classList.remove('od-speaking');
  job.done();
  if (current !== own) return;
  current = null;
  void readNext();
}

async function requestSpeech({ text, voice, language = '' }: Job, signal: AbortSignal): Promise<Blob> {
  const response = await fetchFile(API.translateAloud, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ text: beginningOf(text, MAX_LETTERS), voice: voice || currentVoice().tts, speed: talkConfig.speed, language }),
    signal,
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return response.blob();
}

/** Decoders of some web views cut off speech in other languages; an element plays it to its real end. */
async function play(speech: Blob, language = '', signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  const decodes = !language || /^(zh|en)([-_]|$)/i.test(language);
  if (decodes && soundMayPlay()) {
    try {
      return await playSound(await speech.arrayBuffer(), signal);
    } catch {
      // the element may know the format
    }
  }
  await playElement(speech, signal);
}
