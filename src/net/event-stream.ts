import { dataOf } from './envelope';
import { readWithIdleTimeout } from './idle-read';
import { newKey } from './service';
import type { ServiceError } from './service-error';
import { beginWork } from './unrepeatable';
import { withoutNulls } from '../shell/without-nulls';

// Streamed answers: server-sent events in the reply to a POST.

export interface ToolCall {
  id: string;
  name: string;
  role?: string;
}

export interface AgentRunSnapshot {
  id?: string;
  record_id?: string;
  status?: string;
  final_message?: string;
  pending_approvals?: unknown[];
}

/** The data of each event, by its name. */
export interface StreamEvents {
  run_created: { id: string; role?: string };
  /** The text of the previous turn is discarded. */
  turn_start: { iteration: number };
  text_delta: { delta: string };
  tool_call: ToolCall & { args_preview?: string };
  tool_running: ToolCall;
  tool_result: ToolCall & {
    risk?: 'L0' | 'L1' | 'L2';
    output?: string;
    artifact_path?: string;
    /** The action waits for the user's approval. */
    pending?: boolean;
    sources?: { id: string; title?: string; score?: number; available?: boolean; accessible?: boolean }[];
  };
  pending_approval: unknown;
  final_message: { text: string };
  status: { status: string; role?: string };
  run: AgentRunSnapshot & { role?: string; run?: AgentRunSnapshot };
  /** A warning; the stream goes on. */
  error: { message?: string };
  done: { status?: string; closed_todo_ids?: string[] };
  multi_done: unknown;
}

export type StreamEvent = { [Name in keyof StreamEvents]: { name: Name; data: StreamEvents[Name] } }[keyof StreamEvents];

export class StreamRefused extends Error {
  constructor(readonly status: number) {
    super(`HTTP ${status}`);
  }
}

export interface StreamOptions {
  signal?: AbortSignal;
  /** The same in each try of a question, so that the service answers it once. */
  idempotencyKey?: string;
}

/** Requests a streamed answer and yields its events. Leaving the loop early closes the connection. */
export async function* streamEvents(
  path: string,
  body: object,
  { signal, idempotencyKey = newKey() }: StreamOptions = {},
): AsyncGenerator<StreamEvent> {
  const end = beginWork();
  try {
    yield* parseEvents(await openStream(path, body, idempotencyKey, signal), signal);
  } finally {
    end();
  }
}

async function openStream(path: string, body: object, key: string, signal?: AbortSignal): Promise<ReadableStream<Uint8Array>> {
  const response = await fetch(path, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Accept: 'text/event-stream',
      'Idempotency-Key': key,
    },
    body: JSON.stringify(body),
    signal,
  });
  const { ok, status } = response;
  if (ok && response.body && !/html|json/.test(response.headers.get('Content-Type') ?? '')) return response.body;
  try {
    dataOf(status, await response.text());
  } catch (error) {
    if ((error as ServiceError).status) throw new StreamRefused(status);
  }
  // Such as the sign-in page of a hotel's Wi-Fi: the same as no connection.
  throw new TypeError('no stream');
}

/** Some gateways write CRLF line ends. */
const BLANK_LINE = /\r?\n\r?\n/;

export async function* parseEvents(body: ReadableStream<Uint8Array>, signal?: AbortSignal): AsyncGenerator<StreamEvent> {
  const reader = body.getReader();
  // The request layer follows the caller's signal only until the response head.
  const stop = () => void reader.cancel(signal?.reason).catch(() => undefined);
  signal?.addEventListener('abort', stop);
  const decoder = new TextDecoder();
  let buffer = '';
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await readWithIdleTimeout(reader);
      signal?.throwIfAborted();
      if (done) return;
      buffer += decoder.decode(value, { stream: true });
      const blocks = buffer.split(BLANK_LINE);
      buffer = blocks.pop()!;
      for (const block of blocks) {
        const event = parseBlock(block);
        if (event) yield event;
      }
    }
  } finally {
    signal?.removeEventListener('abort', stop);
    stop();
  }
}

/** Undefined for a comment, and for a block without valid JSON data. */
function parseBlock(block: string): StreamEvent | undefined {
  let name = 'message';
  let data = '';
  for (const line of block.split('\n')) {
    if (line.startsWith('event:')) name = line.slice(6).trim();
    if (line.startsWith('data:')) data += line.slice(5).trim();
  }
  try {
    return data ? ({ name, data: withoutNulls(JSON.parse(data)) } as StreamEvent) : undefined;
  } catch {
    return undefined;
  }
}
