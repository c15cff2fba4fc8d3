import { announce, beginningOf, on, toast } from '../../core';
import { beginSound } from '../../core/media';
import { API, fetchFile } from '../../net';
import { currentVoice, talkConfig } from '../settings';
import './aloud.css';
import { playElement, playSound, soundMayPlay } from './playback';

export interface ReadOptions {
  /** The name of a voice at the speech service; without it, the user's voice. */
  voice?: string;
  /** The language of the text. */
  language?: string;
  /** For a text that the user hasn't tapped: it waits for the current reading, and isn't read while the page is hidden. */
  queue?: boolean;
  /** Whether only the user hears the reading. Then a hidden page reads queued texts too. */
  inHeadset?: () => boolean;
  /** Shows the progress: `od-making` while the speech is requested, then `od-speaking`. Another tap on it then ends the reading. */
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

/** A phone in a pocket would begin to speak, for example when the network returns. */
const isUnwanted = ({ queue, inHeadset }: ReadOptions) => queue && document.hidden && !inHeadset?.();

/** Reads a text aloud. Resolves at its end, or when the reading is stopped. */
export function readAloud(text: string, options: ReadOptions = {}): Promise<void> {
  const isRead = options.control?.classList.contains('od-speaking');
  return new Promise((done) => {
    if (!options.queue) stopReading();
    if (isRead || isUnwanted(options)) return done();
    waiting.push({ ...options, text, done });
    if (!current) void readNext();
  });
}

/** Stops at once, and drops the waiting texts. */
export function stopReading(): void {
  const dropped = waiting;
  waiting = [];
  current?.abort();
  current = null;
  for (const { done } of dropped) done();
}

// A reading ends with its screen.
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
    // On a slow line, the phone may have been put away since.
    if (!isUnwanted(job)) await play(speech, job.language, own.signal);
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

/** Some web views decode only the beginning of speech in other languages; a media element plays all of it. */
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
