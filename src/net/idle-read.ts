import { KestroTimeoutError } from './timeouts';

const STREAM_MS = 60_000;

/** Reads one chunk of a body. Cancels the stream when nothing comes for `ms`. */
export async function readWithIdleTimeout<Chunk>(
  reader: ReadableStreamDefaultReader<Chunk>,
  ms = STREAM_MS,
): Promise<ReadableStreamReadResult<Chunk>> {
  const limit = Math.max(1000, Number(ms) || STREAM_MS);
  let timer = 0;
  const silent = new Promise<never>((_, reject) => {
    timer = window.setTimeout(() => {
      const error = new KestroTimeoutError(limit);
      reject(error);
      reader.cancel(error).catch(() => undefined);
    }, limit);
  });
  return Promise.race([reader.read(), silent]).finally(() => clearTimeout(timer));
}

const STANDSTILL_MS = 10_000;

/** Chromium gives such a response an empty body, but makes none with one. */
const HAS_NO_BODY = [204, 205];

/**
 * The same response with a body that fails when it stalls for `ms`; a slow body may take as long as it needs. Event
 * streams pause while the service works: `parseEvents` has a limit for them.
 */
export function unlessStill(response: Response, ms = STANDSTILL_MS): Response {
  if (!response.body || HAS_NO_BODY.includes(response.status) || response.headers.get('Content-Type')?.startsWith('text/event-stream')) return response;
  const reader = response.body.getReader();
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await readWithIdleTimeout(reader, ms);
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: (reason) => reader.cancel(reason),
  }, { highWaterMark: 0 });
  return new Response(body, response);
}
