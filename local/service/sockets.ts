import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { listen } from './recogniser';
import { listenForTones, sentenceOf } from './tones';
import { voiceOf } from './voice';

const server = new WebSocketServer({ noServer: true });
const sockets = new Set<WebSocket>();

/** The record of one speech connection. */
export interface HeardSpeech {
  /** "records/asr-stream" or "records/translate-stream". */
  path: string;
  query: URLSearchParams;
  /** The received binary messages. */
  frames: Buffer[];
  finished: boolean;
}

/** The settings and records for tests. `calm()` resets them. */
export const speech = {
  /** A delay of the handshake, as on a slow connection. */
  openingMs: 0,
  /** A delay of each sentence's final text. */
  finalMs: 0,
  /** Cuts the connection at the end instead of closing it, as some proxies do. */
  cutsAtEnd: false,
  /** Recognises the tone language of tests instead of returning a prepared text. */
  tones: false,
  /** Records each connection in `heard`. Off by default, for the records fill the memory in a long run. */
  keeps: false,
  heard: [] as HeardSpeech[],
  /** Sends a message to every open connection. */
  say(message: object): void {
    for (const client of sockets) client.send(JSON.stringify(message));
  },
  calm(): void {
    Object.assign(speech, { openingMs: 0, finalMs: 0, cutsAtEnd: false, tones: false, keeps: false, heard: [] });
  },
};

export function openSocket(path: string, query: URLSearchParams, request: IncomingMessage, socket: Duplex, head: Buffer): void {
  setTimeout(() => server.handleUpgrade(request, socket, head, (client) => accept(client, path, query)), speech.openingMs);
}

/** Cuts all open sockets, like a lost network. */
export function dropSockets(): void {
  for (const client of sockets) client.terminate();
}

export function openSockets(): number {
  return sockets.size;
}

function accept(client: WebSocket, path: string, query: URLSearchParams): void {
  const heard: HeardSpeech = { path, query, frames: [], finished: false };
  if (speech.keeps) speech.heard.push(heard);
  sockets.add(client);
  client.on('close', () => sockets.delete(client));

  const send = (message: object) => client.readyState === client.OPEN && client.send(JSON.stringify(message));
  const captions = path === 'records/asr-stream';
  const say = (text: string, translation: string, final: boolean) => {
    if (captions) return void send({ type: 'result', text, final });
    send({ type: 'subtitle.source', text, isFinal: final });
    send({ type: 'subtitle.translation', text: translation, isFinal: final });
    if (!final || query.get('mode') !== 's2s') return;
    void voiceOf(translation, to).then((sound) => send({ type: 'audio.tts', audio: sound.toString('base64') }));
  };
  const rate = Number(query.get('sample_rate') ?? 16_000);
  const from = query.get('source_lang') ?? 'en';
  const to = query.get('target_lang') ?? 'zh';
  const recogniser = speech.tones
    ? listenForTones(rate, speech.finalMs, (words, final) => say(sentenceOf(words, from), sentenceOf(words, to), final))
    : listen(rate, speech.finalMs, (text, final) => say(text, `[译] ${text}`, final));
  client.on('message', (data: Buffer, binary) => {
    if (binary) {
      if (speech.keeps) heard.frames.push(data);
      recogniser.hear(data);
      return;
    }
    heard.finished = true;
    recogniser.end();
    setTimeout(() => (speech.cutsAtEnd ? client.terminate() : client.close()), speech.finalMs + 20);
  });
  if (captions) send({ type: 'ready' });
}
