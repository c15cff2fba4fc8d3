import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';

const server = new WebSocketServer({ noServer: true });
const sockets = new Set<WebSocket>();

const SENTENCES = ['这是本地服务的示例字幕。', '声音已经收到，这里没有真正的识别。', '停止录音后，这些文字会作为草稿上传。'];
/** A new piece of text for about this much audio: half a second at 16 kHz. */
const BYTES_PER_PIECE = 16_000;

export function openSocket(path: string, request: IncomingMessage, socket: Duplex, head: Buffer): void {
  server.handleUpgrade(request, socket, head, (client) => {
    sockets.add(client);
    client.on('close', () => sockets.delete(client));
    if (path === 'records/asr-stream') captions(client);
    else translations(client);
  });
}

/** Cuts every open socket, as a lost network does. */
export function dropSockets(): void {
  for (const client of sockets) client.terminate();
}

export function openSockets(): number {
  return sockets.size;
}

function captions(client: WebSocket): void {
  speak(client, (text, final) => ({ type: 'result', text, final }));
  client.send(JSON.stringify({ type: 'ready' }));
}

function translations(client: WebSocket): void {
  speak(client, (text, isFinal) => [
    { type: 'subtitle.source', text, isFinal },
    { type: 'subtitle.translation', text: `[译] ${text}`, isFinal },
  ]);
}

/** The more audio comes in, the further the sentence grows. */
function speak(client: WebSocket, say: (text: string, final: boolean) => object | object[]): void {
  let heard = 0;
  let sentence = 0;
  let shown = 0;
  const emit = (final: boolean) => {
    const text = SENTENCES[sentence % SENTENCES.length]!;
    for (const message of [say(final ? text : text.slice(0, shown), final)].flat()) client.send(JSON.stringify(message));
  };
  client.on('message', (data: Buffer, binary) => {
    if (!binary) {
      if (shown > 0) emit(true);
      client.close();
      return;
    }
    heard += data.length;
    if (heard < BYTES_PER_PIECE) return;
    heard = 0;
    shown += 5;
    const complete = shown >= SENTENCES[sentence % SENTENCES.length]!.length;
    emit(complete);
    if (complete) {
      sentence++;
      shown = 0;
    }
  });
}
