import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import type { ApiEnvelope } from '../../src/net/envelope';
import type { Account } from './store';

export interface Call {
  account: Account;
  /** The pieces of the path that the route names with ":", decoded. */
  params: { [name: string]: string };
  query: URLSearchParams;
  request: IncomingMessage;
  /** The JSON body; an empty object when there is none. */
  body: { [field: string]: unknown };
  form(): Promise<FormData>;
}

/** What a handler returns is the envelope's data; a Response or a Refusal is sent as it is. */
export type Handler = (call: Call) => unknown;

export interface Route {
  method: string;
  pattern: string[];
  handler: Handler;
  /** Sign-in calls work without a session. */
  open: boolean;
}

/** A family of calls: `'GET records/:id': ({ params }) => …`. An exact piece wins over a named one. */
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

export function flat(body: unknown, status = 200): Response {
  return Response.json(body, { status });
}

export async function readBytes(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks);
}

export async function parseForm(bytes: Buffer, type: string): Promise<FormData> {
  return new Response(new Uint8Array(bytes), { headers: { 'Content-Type': type } }).formData();
}

export async function send(result: unknown, response: ServerResponse): Promise<void> {
  if (result instanceof Refusal) {
    const { status, code, message } = result;
    return send(Response.json({ ok: false, error: { code, message } } satisfies ApiEnvelope, { status }), response);
  }
  if (!(result instanceof Response)) {
    return send(Response.json({ ok: true, data: result ?? {} } satisfies ApiEnvelope), response);
  }
  response.writeHead(result.status, Object.fromEntries(result.headers));
  if (!result.body) return void response.end();
  const body = Readable.fromWeb(result.body as never);
  response.on('close', () => body.destroy());
  body.on('error', () => response.destroy()).pipe(response);
}
