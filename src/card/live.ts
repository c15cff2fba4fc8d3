import { App } from '../core';
import { listenToShell, type Pcm } from '../core/media';
import { SpeechSocket } from '../core/speech';
import { loadTokens, whenUserLeaves } from '../net';
import { growingDelay } from '../net/live-socket';
import { keepFromRenewal } from '../net/unrepeatable';
import { detectLanguage, Interpreter, to16k, type Pair } from '../translation';
import { settings } from './settings';
import { card, changeCard, liveText, NO_LIVE_TEXT } from './state';

// While the card records, it streams its sound through the shell: that becomes words, and subtitles if they are
// wanted. The recording itself never depends on it; its minutes come from the file.

let words: { socket: SpeechSocket; close(): void } | null = null;

/** The sentences that one stream has brought, in whatever languages. */
interface Subtitles {
  interpreter: Interpreter;
  from: string;
  to: string;
  pairs: Pair[];
  scope: AbortController;
}

let subtitles: Subtitles | null = null;

const RATE = 16_000;

function hear(frame: Pcm, sampleRate = RATE): void {
  const { realtimeName, liveSuppressed, transErr } = card();
  if (!realtimeName || liveSuppressed || !settings.liveWords()) return;
  // The phone's own recording has no second chance; the card's file will still come.
  if (App.recording) return live.yield();
  if (!words && !loadTokens().access) return;
  // Its true rate: under another one the recogniser hears nonsense.
  words ??= openWords(sampleRate || RATE);
  words.socket.send(frame);
  if (settings.subtitles() && !transErr) {
    subtitles ??= openSubtitles();
    subtitles.interpreter.send(to16k(frame, sampleRate || RATE));
  }
}

/** Last words may still come while the next recording has begun; they aren't part of it. */
function whileStreaming(): () => boolean {
  const name = card().realtimeName;
  return () => [name, ''].includes(card().realtimeName);
}

function openWords(sampleRate: number): NonNullable<typeof words> {
  const scope = new AbortController();
  const isCurrent = whileStreaming();
  // Switched off and on again, they would go on behind words of another moment.
  changeCard({ liveFinal: '', livePartial: '', liveErr: '' });
  const socket = new SpeechSocket({ sampleRate }, {
    onSource(text, final) {
      if (!isCurrent()) return;
      changeCard({ liveErr: '', ...(final ? { liveFinal: card().liveFinal + text, livePartial: '' } : { livePartial: text }) });
      if (final) followSpeaker();
    },
    onComplaint: (message) => isCurrent() && changeCard({ liveErr: message || '实时转写不可用' }),
    onLost: ({ attempt }) => attempt > 1 && isCurrent() && changeCard({ liveErr: '实时转写连接异常' }),
    // One cut is made good at once; a service that is down isn't stormed.
    retryDelay: (attempt) => (attempt === 1 ? 0 : growingDelay(attempt - 1)),
  }, scope.signal);
  return { socket, close: () => scope.abort() };
}

/** What is spoken, as far as the words tell; the user only chooses what to read. */
export function sourceFor(target: string, said = card().liveFinal): string {
  const spoken = said && detectLanguage(said);
  if (spoken && spoken !== target) return spoken;
  return target === 'zh' ? 'en' : 'zh';
}

/** `earlier` ones in other languages are gone on with: the sentence under way is heard anew. */
function openSubtitles(earlier: Subtitles | null = null): Subtitles {
  const pairs: Pair[] = earlier?.pairs ?? card().transPairs.map(({ src, trg }) => ({ src, dst: trg }));
  const scope = earlier?.scope ?? new AbortController();
  const isCurrent = whileStreaming();
  const to = settings.subtitles();
  const from = sourceFor(to);
  const interpreter: Interpreter = new Interpreter({ from, to }, {
    onPair: (pair) => pairs.push(pair),
    onText() {
      if (!isCurrent()) return;
      const { src, dst } = interpreter.subtitles.live;
      const shown = src ? [...pairs, { src, dst: '' }] : pairs;
      changeCard({ transPairs: shown.map((pair) => ({ src: pair.src, trg: pair.dst })), transPartial: dst });
    },
    onComplaint() {
      if (isCurrent()) changeCard({ transErr: '翻译已断开 · 转写不受影响' });
      closeSubtitles();
    },
  }, scope.signal, earlier?.interpreter.passOn());
  return { interpreter, from, to, pairs, scope };
}

function closeSubtitles(): void {
  subtitles?.scope.abort();
  subtitles = null;
}

/** The subtitles change over when somebody goes on in another language. */
function followSpeaker(): void {
  if (subtitles && sourceFor(subtitles.to) !== subtitles.from) subtitles = openSubtitles(subtitles);
}

const LAST_WORDS_MS = 1500;
const LAST_SUBTITLE_MS = 800;

export const live = {
  install(): void {
    keepFromRenewal(() => card().realtimeName !== '' && liveText() !== '');
    listenToShell('card', hear, new AbortController().signal);
    whenUserLeaves(() => {
      words?.close();
      words = null;
      closeSubtitles();
      changeCard(NO_LIVE_TEXT);
    });
  },

  /** What was said stays to be read. */
  end(): void {
    void words?.socket.finish(LAST_WORDS_MS);
    void subtitles?.interpreter.finish(LAST_SUBTITLE_MS, 0);
    words = subtitles = null;
  },

  /** For as long as this stream lasts, also when the phone has finished before. */
  yield(): void {
    changeCard({ liveSuppressed: true });
    live.end();
  },

  setWords(on: boolean): void {
    settings.setLiveWords(on);
    if (!on) {
      closeSubtitles();
      live.end();
    }
    changeCard(on ? {} : { transPairs: [], transPartial: '', transErr: '' });
  },

  /** "" switches them off. */
  setSubtitles(language: string): void {
    settings.setSubtitles(language);
    if (language && subtitles) subtitles = openSubtitles(subtitles);
    else closeSubtitles();
    changeCard({ transErr: '', transPartial: '', ...(!language && { transPairs: [] }) });
  },
};
