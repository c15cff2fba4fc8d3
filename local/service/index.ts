/*
 * Serves the page's API from within the process. A request passes the address and origin checks in
 * `handle`, then a possible fault, then `answer`, and its result goes out through `send`. `answer`
 * finds the route, reads the body, identifies the account, applies the rate limit and runs the
 * handler, through `once` when there is an account. `upgrade` is the shorter way for WebSockets.
 * Both share the store, the faults and the log.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { Recording } from '../../src/core/records/recording';
import { API_PREFIX } from '../api-prefix';
import { account, signIn } from './families/account';
import { assistant } from './families/assistant';
import { exports } from './families/exports';
import { memory } from './families/memory';
import { records } from './families/records';
import { shell } from './families/shell';
import { translation } from './families/translation';
import { workspace } from './families/workspace';
import { Faults, type Fault } from './faults';
import { findRoute, parseForm, readBytes, Refusal, routesOf, send, type Call, type Route } from './http';
import { progressOf } from './processing';
import { RateLimit } from './rate-limit';
import { openSocket } from './sockets';
import { Store, type Account } from './store';

export interface ServiceOptions {
  /** The folder for the data; without one, all data are kept in memory only. */
  folder?: string;
  stepMs?: number;
  accessSeconds?: number;
}

export interface LoggedCall {
  method: string;
  /**
   * Without the API prefix. HTTP calls include the query, sockets leave it out.
   */
  path: string;
  status: number;
  headers: IncomingMessage['headers'];
}

/**
 * Handled before faults are looked up, so that even a fault for every path can still be cleared.
 */
const FAULTS = '/__local/faults';

/** Refuses requests from other web sites that the developer has open. */
function isFromHere({ headers: { origin, host } }: IncomingMessage): boolean {
  // Browsers leave out Origin in many same-origin requests, and other tools in all, so its absence
  // is accepted. Local pages may have any port.
  return !origin || origin.endsWith(`//${host}`) || /^\w+:\/\/(localhost|127\.0\.0\.1)(:\d+)?$/.test(origin);
}

/** A local implementation of the whole API that the page uses. */
export class LocalService {
  readonly store: Store;
  readonly faults = new Faults();
  readonly rateLimit = new RateLimit();
  /** All requests, newest last, for tests that count them. */
  readonly log: LoggedCall[] = [];
  /** The duration of each processing step of a recording. */
  stepMs: number;

  private readonly routes: Route[];
  /**
   * Holds promises, not results: a repeat that arrives while the first call is still running joins
   * it.
   */
  private readonly answered = new Map<string, Promise<unknown>>();

  constructor(options: ServiceOptions = {}) {
    this.store = new Store(options.folder, options.accessSeconds);
    this.stepMs = options.stepMs ?? 3000;
    const families = [account, records, shell, workspace, memory, translation, assistant, exports];
    // Only the sign-in calls are open. Each family receives this service, so the store and the
    // step length are set before.
    this.routes = [...routesOf(signIn(this), true), ...families.flatMap((family) => routesOf(family(this)))];
  }

  /** Answers a request to the API; false for any other address. */
  async handle(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const url = new URL(request.url ?? '/', 'http://local');
    // The response is still untouched here, so the caller can answer the request in another way.
    if (!url.pathname.startsWith(API_PREFIX) && url.pathname !== FAULTS) return false;
    if (!isFromHere(request)) {
      response.writeHead(403).end();
      return true;
    }
    if (url.pathname === FAULTS) {
      this.switchFaults(request.method ?? 'GET', await readBytes(request));
      response.end();
      return true;
    }
    // Set before any reply is written, because `writeHead` adds these headers to its own. Refusals
    // and replies made by faults carry them too.
    this.allowOtherOrigins(request, response);
    const method = request.method ?? 'GET';
    // A preflight ends before the faults are asked, so it doesn't use up one of a fault's `times`.
    if (method === 'OPTIONS') {
      response.writeHead(204).end();
      return true;
    }

    const path = url.pathname.slice(API_PREFIX.length);
    const fault = this.faults.take(method, path);
    // A function, so that the timer starts only where the pause belongs: before the work, or after
    // it for a lost reply.
    const pause = () => fault?.until ?? new Promise((resolve) => setTimeout(resolve, fault?.delayMs ?? 0));
    if (fault?.drop !== 'reply') await pause();
    if (fault?.drop === 'request') {
      request.socket.destroy();
      return true;
    }

    // A fault with a status skips `answer`: no handler runs and the call doesn't count for the
    // rate limit.
    const result = fault?.status
      ? new Response(fault.body ?? '', { status: fault.status, headers: fault.headers })
      : await this.answer(request, method, path, url.searchParams);
    if (fault?.drop === 'reply') {
      await pause();
      request.socket.destroy();
      return true;
    }
    // Logged before sending, so that the entry exists once the client has its reply. Calls cut by
    // a fault have returned earlier and leave no entry.
    this.log.push({ method, path: path + url.search, status: statusOf(result), headers: request.headers });
    await send(result, response);
    return true;
  }

  /** A user's recordings as the API shows them now, for tests. */
  shownRecords(phone: string): Recording[] {
    return this.store.account(phone).records.map((record) => progressOf(record, this.stepMs));
  }

  private async answer(request: IncomingMessage, method: string, path: string, query: URLSearchParams): Promise<unknown> {
    const found = findRoute(this.routes, method, path);
    if (!found) return new Refusal(404, 'NO_ROUTE', `${method} ${path}`);
    // The request stream can be read only once. JSON and form parsing both work from these bytes.
    const bytes = method === 'GET' ? Buffer.alloc(0) : await readBytes(request);
    const signedIn = this.accountOf(request, query);
    if (!signedIn && !found.route.open) return new Refusal(401, 'UNAUTHORIZED', '请先登录');
    // Calls without an account aren't counted.
    const tooMany = signedIn && this.rateLimit.refuse(signedIn);
    if (tooMany) return tooMany;
    const type = request.headers['content-type'] ?? '';
    // On an open route `account` can be undefined in spite of the cast.
    const call: Call = {
      account: signedIn as Account,
      params: found.params,
      query,
      request,
      body: type.includes('json') && bytes.length ? (JSON.parse(bytes.toString()) as Call['body']) : {},
      form: async () => parseForm(bytes, type),
    };
    // The async wrapper turns a synchronous throw of a handler into a rejection, which `once` can
    // catch.
    const work = async () => found.route.handler(call);
    try {
      return await (signedIn ? this.once(`${signedIn.user.id} ${method} ${path}`, request, work) : work());
    } catch (error) {
      console.error(`${method} ${path}`, error);
      return new Refusal(500, 'INTERNAL', '服务出错了');
    }
  }

  /** Gives a repeated request with the same idempotency key the first answer. Streams handle their keys themselves. */
  private async once(call: string, { headers }: IncomingMessage, work: () => Promise<unknown>): Promise<unknown> {
    // The key counts per user, method and path, so the same key on another path starts a new call.
    const key = headers['idempotency-key'];
    if (!key || headers.accept === 'text/event-stream') return work();
    const id = `${call} ${String(key)}`;
    const answer = this.answered.get(id) ?? work();
    this.answered.set(id, answer);
    // The error becomes a value here only to be examined. Returning `answer` below rejects again,
    // and the caller turns that into a 500.
    const result = await answer.catch((error: unknown) => error);
    // Failures are forgotten, so that a retry with the same key runs the work again.
    if (result instanceof Refusal || result instanceof Error) this.answered.delete(id);
    // A Response body can be read only once. The stored one stays unread, and each caller gets a
    // clone.
    return result instanceof Response ? result.clone() : answer;
  }

  /** Accepts a WebSocket of the API; false for any other address. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    // A closed browser cuts its connections. Without a listener, the error would end the process.
    socket.on('error', () => socket.destroy());
    const url = new URL(request.url ?? '/', 'http://local');
    if (!url.pathname.startsWith(API_PREFIX)) return false;
    const path = url.pathname.slice(API_PREFIX.length);
    // The order matters: a foreign origin doesn't use up a fault. Any matching fault refuses the
    // socket, whatever its delay or status.
    const refused = !isFromHere(request) || this.faults.take('GET', path) || !this.accountOf(request, url.searchParams);
    this.log.push({ method: 'SOCKET', path, status: refused ? 401 : 101, headers: request.headers });
    if (refused) socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    else openSocket(path, url.searchParams, request, socket, head);
    return true;
  }

  /** Media elements and sockets can't send headers: their token is in the query. */
  private accountOf(request: IncomingMessage, query: URLSearchParams): Account | undefined {
    // With `||`, an empty header also falls back to the query.
    const token = request.headers.authorization?.replace(/^Bearer /, '') || query.get('access') || query.get('token');
    return token ? this.store.accountOf(token) : undefined;
  }

  /** `POST /__local/faults` adds a fault, DELETE clears all. */
  private switchFaults(method: string, bytes: Buffer): void {
    if (method === 'DELETE') this.faults.clear();
    else this.faults.add(JSON.parse(bytes.toString()) as Fault);
  }

  private allowOtherOrigins(request: IncomingMessage, response: ServerResponse): void {
    if (!request.headers.origin) return;
    // Browsers don't accept "*" together with credentials, so the origin is repeated. `isFromHere`
    // has already accepted it.
    response.setHeader('Access-Control-Allow-Origin', request.headers.origin);
    response.setHeader('Access-Control-Allow-Credentials', 'true');
    response.setHeader('Access-Control-Allow-Headers', 'X-App-Key, Authorization, Content-Type, Accept, Idempotency-Key');
    response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, PATCH, DELETE');
    // Without this, a page from another origin couldn't read the waiting time of a 429.
    response.setHeader('Access-Control-Expose-Headers', 'Retry-After');
  }
}

function statusOf(result: unknown): number {
  return result instanceof Response || result instanceof Refusal ? result.status : 200;
}
