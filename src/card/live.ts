import { App } from '../core';
import { listenToShell, type Pcm } from '../core/media';
import { SpeechSocket } from '../core/speech';
import { loadTokens, whenUserLeaves } from '../net';
import { growingDelay } from '../net/live-socket';
import { keepFromRenewal } from '../net/unrepeatable';
import { detectLanguage, Interpreter, to16k, type Pair } from '../translation';
import { settings } from './settings';
import { card, changeCard, liveText, NO_LIVE_TEXT } from './state';

// Live captions of the card's recording, and translated subtitles. The card streams its sound through the shell. The minutes
// don't depend on this: they are made from the file.

let captions: { socket: SpeechSocket; close(): void } | null = null;

/** The subtitles of one stream, whose speakers may change the language. */
interface Subtitles {
  interpreter: Interpreter;
  from: string;
  to: string;
  pairs: Pair[];
  scope: AbortController;
}

let subtitles: Subtitles | null = null;

const RATE = 16_000;

function transcribe(frame: Pcm, sampleRate = RATE): void {
  const { realtimeName, liveSuppressed, transErr } = card();
  if (!realtimeName || liveSuppressed || !settings.captions()) return;
  // The phone's own recording needs the recogniser more: the card's file is transcribed later.
  if (App.recording) return live.suppress();
  if (!captions && !loadTokens().access) return;
  // With a wrong sample rate, the recogniser returns nonsense.
  captions ??= openCaptions(sampleRate || RATE);
  captions.socket.send(frame);
  if (settings.subtitles() && !transErr) {
    subtitles ??= openSubtitles();
    subtitles.interpreter.send(to16k(frame, sampleRate || RATE));
  }
}

/** Returns a check that fails once the next stream has begun: late results must not become part of its text. */
function whileStreaming(): () => boolean {
  const name = card().realtimeName;
  return () => [name, ''].includes(card().realtimeName);
}

function openCaptions(sampleRate: number): NonNullable<typeof captions> {
  const scope = new AbortController();
  const isCurrent = whileStreaming();
  // After a pause of the captions, new text must not continue the old sentence.
  changeCard({ liveFinal: '', livePartial: '', liveErr: '' });
  const socket = new SpeechSocket({ sampleRate }, {
    onSource(text, final) {
      if (!isCurrent()) return;
      changeCard({ liveErr: '', ...(final ? { liveFinal: card().liveFinal + text, livePartial: '' } : { livePartial: text }) });
      if (!final) return;
      continueSubtitles();
      followSpeaker();
    },
    onComplaint: (message) => isCurrent() && changeCard({ liveErr: message || '实时转写不可用' }),
    onLost: ({ attempt }) => attempt > 1 && isCurrent() && changeCard({ liveErr: '实时转写连接异常' }),
    // The first reconnection is immediate, further ones wait.
    retryDelay: (attempt) => (attempt === 1 ? 0 : growingDelay(attempt - 1)),
  }, scope.signal);
  return { socket, close: () => scope.abort() };
}

/** The spoken language, detected from the captions: the user chooses only the language of the subtitles. */
export function sourceFor(target: string, text = card().liveFinal): string {
  const spoken = text && detectLanguage(text);
  if (spoken && spoken !== target) return spoken;
  return target === 'zh' ? 'en' : 'zh';
}

/** The length of the captions at the last subtitle. */
let subtitled = 0;

/** Once the translation has failed, the captions go on below the last subtitle. */
function continueSubtitles(): void {
  const { liveFinal, transErr, transPairs } = card();
  if (!transErr || transPairs.length === 0) return;
  changeCard({ transPairs: [...transPairs, { src: liveFinal.slice(subtitled), trg: '' }] });
  subtitled = liveFinal.length;
}

/** With `earlier` subtitles in other languages, continues those: the unfinished sentence is translated again. */
function openSubtitles(earlier: Subtitles | null = null): Subtitles {
  const pairs: Pair[] = earlier?.pairs ?? card().transPairs.map(({ src, trg }) => ({ src, dst: trg }));
  const scope = earlier?.scope ?? new AbortController();
  const isCurrent = whileStreaming();
  const to = settings.subtitles();
  const from = sourceFor(to);
  const interpreter: Interpreter = new Interpreter({ from, to }, {
    onPair(pair) {
      pairs.push(pair);
      subtitled = card().liveFinal.length;
    },
    onText() {
      if (!isCurrent()) return;
      const { src, dst } = interpreter.subtitles.live;
      const shown = src ? [...pairs, { src, dst: '' }] : pairs;
      changeCard({ transPairs: shown.map((pair) => ({ src: pair.src, trg: pair.dst })), transPartial: dst });
    },
    onComplaint() {
      closeSubtitles();
      if (!isCurrent()) return;
      // The captions have the unfinished sentence too.
      const transPairs = card().transPairs.slice(0, pairs.length);
      changeCard({ transErr: '翻译已断开 · 转写不受影响', transPartial: '', transPairs });
      continueSubtitles();
    },
  }, scope.signal, earlier?.interpreter.passOn());
  return { interpreter, from, to, pairs, scope };
}

function closeSubtitles(): void {
  subtitles?.scope.abort();
  subtitles = null;
}

/** Reopens the subtitles when the spoken language has changed. */
function followSpeaker(): void {
  if (subtitles && sourceFor(subtitles.to) !== subtitles.from) subtitles = openSubtitles(subtitles);
}

const LAST_WORDS_MS = 1500;
const LAST_SUBTITLE_MS = 800;

export const live = {
  install(): void {
    keepFromRenewal(() => card().realtimeName !== '' && liveText() !== '');
    listenToShell('card', transcribe, new AbortController().signal);
    whenUserLeaves(() => {
      captions?.close();
      captions = null;
      closeSubtitles();
      changeCard(NO_LIVE_TEXT);
    });
  },

  /** Ends the captions. Their text stays on screen. */
  end(): void {
    void captions?.socket.finish(LAST_WORDS_MS);
    void subtitles?.interpreter.finish(LAST_SUBTITLE_MS, 0);
    captions = subtitles = null;
  },

  /** Ends the captions for the rest of this stream, even if the phone stops recording before. */
  suppress(): void {
    changeCard({ liveSuppressed: true });
    live.end();
  },

  setCaptions(on: boolean): void {
    settings.setCaptions(on);
    if (!on) {
      closeSubtitles();
      live.end();
    }
    changeCard(on ? {} : { transPairs: [], transPartial: '', transErr: '' });
  },

  /** "" switches the subtitles off. */
  setSubtitles(language: string): void {
    settings.setSubtitles(language);
    if (language && subtitles) subtitles = openSubtitles(subtitles);
    else closeSubtitles();
    changeCard({ transErr: '', transPartial: '', ...(!language && { transPairs: [] }) });
  },
};
