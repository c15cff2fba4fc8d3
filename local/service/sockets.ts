import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { listen } from './recogniser';
import { listenForTones, sentenceOf } from './tones';
import { voiceOf } from './voice';

const server = new WebSocketServer({ noServer: true });
const sockets = new Set<WebSocket>();

/** One connection that brought speech. */
export interface HeardSpeech {
  /** "records/asr-stream" or "records/translate-stream", and what was asked of it. */
  path: string;
  query: URLSearchParams;
  /** The binary messages as they came. */
  frames: Buffer[];
  finished: boolean;
}

/** What tests set and read. `calm()` puts everything back. */
export const speech = {
  /** How long an opening takes, as on a slow line. */
  openingMs: 0,
  /** How late a sentence's final text comes. */
  finalMs: 0,
  /** After the last words the line is cut instead of closed, as some proxies do. */
  cutsAtEnd: false,
  /** Understands the tone language of tests in place of growing a prepared text. */
  tones: false,
  /** Keeps each connection in `heard`; off, so that a long run on one machine doesn't fill its memory. */
  keeps: false,
  heard: [] as HeardSpeech[],
  /** Says something to every open connection: an error, a text, anything. */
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

/** Cuts every open socket, as a lost network does. */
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
    if (final && query.get('mode') === 's2s') void voiceOf(translation, to).then((sound) => send({ type: 'audio.tts', audio: sound.toString('base64') }));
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
