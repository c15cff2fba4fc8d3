import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import type { ApiEnvelope } from '../../src/net/envelope';
import type { Account } from './store';

export interface Call {
  account: Account;
  /** The values of the path's ":name" segments, decoded. */
  params: { [name: string]: string };
  query: URLSearchParams;
  request: IncomingMessage;
  /** The JSON body; an empty object without one. */
  body: { [field: string]: unknown };
  form(): Promise<FormData>;
}

/** Returns the data for the envelope, or a complete Response or Refusal. */
export type Handler = (call: Call) => unknown;

export interface Route {
  method: string;
  pattern: string[];
  handler: Handler;
  /** The call needs no session. */
  open: boolean;
}

/** A family of calls: `'GET records/:id': ({ params }) => …`. An exact segment goes before a named one. */
export type Family = { [methodAndPath: string]: Handler };

export function routesOf(family: Family, open = false): Route[] {
  return Object.entries(family).map(([key, handler]) => {
    const [method = '', path = ''] = key.split(' ');
    return { method, pattern: path.split('/'), handler, open };
  });
}

export function findRoute(routes: Route[], method: string, path: string) {
  const pieces = path.split('/');
  const fits = routes.filter(
    ({ method: own, pattern }) =>
      own === method && (pattern.at(-1) === '*' ? pieces.length >= pattern.length : pieces.length === pattern.length)
      && pattern.every((piece, index) => piece.startsWith(':') || piece === '*' || piece === pieces[index]),
  );
  const exact = (route: Route) => route.pattern.filter((piece) => !piece.startsWith(':') && piece !== '*').length;
  const route = fits.sort((one, other) => exact(other) - exact(one))[0];
  if (!route) return undefined;
  const params: { [name: string]: string } = {};
  route.pattern.forEach((piece, index) => {
    if (piece.startsWith(':')) params[piece.slice(1)] = decodeURIComponent(pieces[index]!);
    if (piece === '*') params['*'] = pieces.slice(index).map(decodeURIComponent).join('/');
  });
  return { route, params };
}

export class Refusal {
  constructor(readonly status: number, readonly code: string, readonly message: string) {}
}

export const notFound = () => new Refusal(404, 'NOT_FOUND', '没有找到');

/**
 * Has the service say things as other languages, databases and frameworks do: null for an empty text or list, a text for a
 * number, a number for an id.
 */
function inOtherWords(this: unknown, name: string, value: unknown): unknown {
  // In lists, places count.
  if (Array.isArray(this)) return value;
  if (value === '' || (Array.isArray(value) && value.length === 0)) return null;
  if (/(^t?|_)id$/.test(name) && /^\d+$/.test(String(value))) return Number(value);
  return typeof value === 'number' && value < 1e10 ? String(value) : value;
}

export const wordsOf = (data: unknown): string => JSON.stringify(data, inOtherWords);

/** For data in which an empty list and null differ. */
export const exactly = (data: object): Response => Response.json({ data });

export function flat(body: unknown, status = 200): Response {
  return new Response(wordsOf(body), { status, headers: { 'Content-Type': 'application/json' } });
}

export async function readBytes(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks);
}

/** Parses a browser's multipart body. The platform's own parser takes half a minute for a large recording. */
export function parseForm(bytes: Buffer, type: string): FormData {
  const form = new FormData();
  const boundary = /boundary=([^;]+)/.exec(type)?.[1];
  if (!boundary) return form;
  const delimiter = Buffer.from(`\r\n--${boundary}`);
  // The first delimiter has no line before it.
  let start = delimiter.length - 2;
  for (let end = bytes.indexOf(delimiter, start); end >= 0; end = bytes.indexOf(delimiter, start)) {
    const headEnd = bytes.indexOf('\r\n\r\n', start);
    const head = bytes.toString('utf8', start, headEnd);
    const content = bytes.subarray(headEnd + 4, end);
    const quoted = (name: string) => {
      const value = new RegExp(`[; ]${name}="([^"]*)"`).exec(head)?.[1] ?? '';
      return decodeURIComponent(value.replace(/%(?!0A|0D|22)/g, '%25'));
    };
    const contentType = /content-type: *(\S+)/i.exec(head)?.[1];
    if (contentType) form.append(quoted('name'), new Blob([content as Buffer<ArrayBuffer>], { type: contentType }), quoted('filename'));
    else form.append(quoted('name'), content.toString());
    start = end + delimiter.length;
  }
  return form;
}

export async function send(result: unknown, response: ServerResponse): Promise<void> {
  if (result instanceof Refusal) {
    const { status, code, message } = result;
    return send(Response.json({ ok: false, error: { code, message } } satisfies ApiEnvelope, { status }), response);
  }
  if (!(result instanceof Response)) {
    const isSilent = response.req.method !== 'GET' && Object.keys(result ?? {}).length === 0;
    return send(isSilent ? new Response(null, { status: 204 }) : flat({ data: result } satisfies ApiEnvelope), response);
  }
  response.writeHead(result.status, Object.fromEntries(result.headers));
  if (!result.body) return void response.end();
  const body = Readable.fromWeb(result.body as never);
  response.on('close', () => body.destroy());
  body.on('error', () => response.destroy()).pipe(response);
}
