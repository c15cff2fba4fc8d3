/*
 * Tests the reading of streamed answers: how bytes become events, what happens when the reply is a
 * web page, and when a silent connection is given up. The helpers build a stream from chosen
 * chunks and gather all events that `parseEvents` yields.
 */
import { service } from './service.fixture';
import { expect, test, vi } from 'vitest';
import { parseEvents, streamEvents, type StreamEvent } from './event-stream';
import { readWithIdleTimeout } from './idle-read';

const stream = (...chunks: Uint8Array[]) =>
  new ReadableStream<Uint8Array>({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(chunk);
      controller.close();
    },
  });

async function collect(body: ReadableStream<Uint8Array>) {
  const events: StreamEvent[] = [];
  for await (const event of parseEvents(body)) events.push(event);
  return events;
}

test('events are complete, wherever the bytes are split', async () => {
  const text =
    ': still here\n\nevent:text_delta\ndata: {"delta":"会议纪要"} \n\nevent: done\n\nevent: text_delta\ndata: no json\n\nevent: status\ndata: {"status":\ndata: "done"}\n\nevent: text_delta\ndata: {"delta":"cut off"}';
  // Only two blocks count: the comment, the event without data, the invalid JSON and the last
  // block, which no blank line ends, yield nothing.
  const expected = [{ name: 'text_delta', data: { delta: '会议纪要' } }, { name: 'status', data: { status: 'done' } }];
  for (const lineEnd of ['\n', '\r\n']) {
    const bytes = new TextEncoder().encode(text.replaceAll('\n', lineEnd));
    expect(await collect(stream(bytes))).toEqual(expected);
    // One byte per chunk splits Chinese characters and line ends, so decoder and buffer must carry
    // the remainder over.
    expect(await collect(stream(...[...bytes].map((byte) => new Uint8Array([byte]))))).toEqual(expected);
  }
});

test('the sign-in page of a public network is an error, not an empty stream', async () => {
  service.reset(() => new Response('<html>', { headers: { 'Content-Type': 'text/html; charset=utf-8' } }));
  // A generator runs nothing until `next()`, so this call sends the request.
  await expect(streamEvents('/x', {}).next()).rejects.toThrow(TypeError);
});

test('a stream that stays silent is cancelled', async () => {
  const dropped = vi.fn();
  const reader = new ReadableStream({ cancel: dropped }).getReader();
  // The limit is given in seconds, the error tells milliseconds: 1 becomes 1000.
  await expect(readWithIdleTimeout(reader, 1)).rejects.toMatchObject({ code: 'KESTRO_FETCH_TIMEOUT', timeoutMs: 1000 });
  expect(dropped).toHaveBeenCalledOnce();
});
