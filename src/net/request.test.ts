/*
 * Sends requests through `patchedFetch`, `read`, `send` and the patched XMLHttpRequest, and checks
 * what reaches a fake server, how often and with which headers. The fixture has to be imported
 * first, because the modules after it build on the `window.fetch` that it replaces. A test sets
 * `service.answer` and then looks at `service.calls`. An answer that never settles stands for a
 * silent server, and fake timers let long waits pass at once.
 */
import { service } from './service.fixture';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { patchedFetch } from './request';
import { patchRequestObject } from './request-object';
import { read, send } from './service';
import type { ServiceError } from './service-error';
import { APP_KEY } from './settings';
import { requestTimeoutMs } from './timeouts';
import { nowSec, saveTokens } from './session/tokens';

const path = '/api/v1/kestrix/records';

beforeEach(() => {
  // Comes first, as it clears localStorage, which would also remove the item set next.
  service.reset();
  localStorage.setItem('kestro_device_info_v2', '1');
  saveTokens({ access: 'token', access_exp_sec: nowSec() + 3600 });
});

describe('app key and token of a request', () => {
  const sent = () => [service.calls[0]!.headers.get('X-App-Key'), service.calls[0]!.headers.get('Authorization')];
  // An empty key is replaced because `withAppKey` tests the header's value. An empty authorization
  // stays because `sendKestroApi` tests only whether the header is there.
  test.each([
    ['an API path', path, {}, [APP_KEY, 'Bearer token']],
    ["the caller's own key", path, { 'X-App-Key': 'own' }, ['own', 'Bearer token']],
    ['an empty key', path, { 'X-App-Key': '' }, [APP_KEY, 'Bearer token']],
    ["the caller's own empty authorization", path, { Authorization: '' }, [APP_KEY, '']],
    ['a sign-in call', '/api/v1/kestrix/auth/sms/verify', {}, [APP_KEY, null]],
    ['a file of the page', '/odalen/icon.svg', {}, [null, null]],
    ['the same path on a foreign host', `https://elsewhere.example${path}`, {}, [null, null]],
  ])('%s', async (_, url, headers, expected) => {
    await patchedFetch(url, { headers: headers as HeadersInit });
    expect(sent()).toEqual(expected);
  });
});

describe('repeated requests', () => {
  test.each([
    ['GET', 503, 2],
    ['HEAD', 502, 2],
    ['POST', 503, 1],
    ['GET', 500, 1],
  ])('a %s answered with %i is sent %i time(s)', async (method, status, times) => {
    service.answer = () => new Response('', { status });
    expect((await patchedFetch(path, { method })).status).toBe(status);
    expect(service.calls).toHaveLength(times);
  });

  test('a read that times out is repeated once, and then reports the timeout', async () => {
    service.answer = () => new Promise(() => undefined);
    vi.useFakeTimers();
    const reading = patchedFetch(path).catch((error: unknown) => error);
    // Covers both tries with their limit of 30 seconds each, and the 120 ms between them.
    await vi.advanceTimersByTimeAsync(30_000 + 120 + 30_000);
    vi.useRealTimers();
    expect(await reading).toMatchObject({ name: 'TimeoutError', code: 'KESTRO_FETCH_TIMEOUT', message: '请求超时（30 秒）' });
    expect(service.calls).toHaveLength(2);
  });

  test('a read that its caller has aborted isn’t repeated', async () => {
    service.answer = () => new Promise(() => undefined);
    const caller = new AbortController();
    const reading = patchedFetch(path, { signal: caller.signal });
    setTimeout(() => caller.abort(new Error('left the screen')), 20);
    await expect(reading).rejects.toThrow('left the screen');
    expect(service.calls).toHaveLength(1);
  });
});

test('a read that hangs is repeated each time the network returns, also in its second try', async () => {
  const answers = [
    () => new Response('', { status: 503 }),
    () => new Promise<never>(() => undefined),
    () => new Promise<never>(() => undefined),
    () => new Response('there'),
  ];
  // The answer is picked by the number of calls so far. The 503 leads to call 2, which hangs; the
  // first `online` event leads to call 3, which hangs too, and the second to call 4, which
  // succeeds.
  service.answer = () => answers[service.calls.length - 1]!();
  const reading = patchedFetch(path);
  for (const calls of [2, 3]) {
    await vi.waitFor(() => expect(service.calls).toHaveLength(calls));
    dispatchEvent(new Event('online'));
  }
  expect(await (await reading).text()).toBe('there');
});

// 0 stands for a connection that fails, -1 for one that stays silent.
test.each<[answers: number[], retries: number | undefined, outcome: unknown, requests: number]>([
  [[503, 0, 503, 503], 2, 503, 3],
  [[500, 200], undefined, 'read', 2],
  [[0, 0, 0], undefined, 0, 2],
  [[502, 502], 0, 502, 1],
  [[404], 2, 404, 1],
  [[-1, -1, -1], 2, 0, 2],
])('answers %j to a read with %s retries end as %s after %i requests', async (answers, retries, outcome, requests) => {
  // `read` now passes through `patchedFetch`, so the count includes the repeats of both layers.
  // `patchedFetch` doesn't end up calling itself, since `bounded-fetch.ts` has kept the fixture's
  // function.
  vi.stubGlobal('fetch', patchedFetch);
  vi.useFakeTimers();
  service.answer = () => {
    const status = answers[service.calls.length - 1]!;
    if (status === 0) throw new TypeError('no connection');
    return status === -1 ? new Promise(() => undefined) : Response.json({ ok: status === 200, data: {} }, { status });
  };
  const reading = read(path, { retries }).then(() => 'read', (error: ServiceError) => error.status);
  // Two silent tries take about 60 seconds, so a third would have shown in the count by then.
  await vi.advanceTimersByTimeAsync(100_000);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  expect([await reading, service.calls.length]).toEqual([outcome, requests]);
});

test('a read whose reply breaks off is repeated once, unless it makes the service compute a report', async () => {
  const answers = ['{"ok":true,"da', '{"ok":true,"data":{"a":1}}'];
  // Odd calls get the broken text, even ones the whole. Calls 1 and 2 serve the first read; call 3
  // is the report, whose broken reply must fail without a call 4.
  service.answer = () => new Response(answers[(service.calls.length - 1) % 2]);
  expect(await read(path)).toEqual({ a: 1 });
  await expect(read('/api/v1/kestrix/aggregates/monthly-report?force=1')).rejects.toMatchObject({ status: 0, isRefusal: false });
  expect(service.calls).toHaveLength(3);
});

test.each([204, 200])('a change answered with %i and no body was accepted', async (status) => {
  vi.stubGlobal('fetch', patchedFetch);
  // Chromium's network gives a 204 an empty stream as its body, its constructor none.
  const body = new Blob().stream();
  // The constructor refuses a body for a 204, so the stream is put on the finished response.
  service.answer = () => Object.defineProperty(new Response(null, { status }), 'body', { value: body });
  expect(await send('POST', path)).toEqual({});
  vi.unstubAllGlobals();
});

test('identical reads at the same time share one request, and each caller gets the whole body', async () => {
  service.answer = async () => Response.json({ ok: true, data: 'x' });
  const read = async (init?: RequestInit) => (await patchedFetch(path, init)).json();
  expect(await Promise.all([read(), read()])).toEqual([{ ok: true, data: 'x' }, { ok: true, data: 'x' }]);
  expect(service.calls).toHaveLength(1);
  // A read with a signal gets a request of its own, because its abort would otherwise end the
  // other caller's read too. These two therefore add two calls to the one before.
  await Promise.all([read(), read({ signal: new AbortController().signal })]);
  expect(service.calls).toHaveLength(3);
});

test.each([
  ['a slow reply is read to its end', ['a', 'b', 'c'], true, 'abc', 8000, {}],
  ['a reply that breaks off fails for all who share it', ['a'], false, 'TypeError', 8000, {}],
  ['a file may pause for longer', ['a', 'b'], true, 'ab', 50_000, { __kestroPauseMs: 60_000 }],
])('%s', async (_, pieces, ends, outcome, pauseMs, init) => {
  vi.useFakeTimers();
  // Both readers get clones of this one response. The pieces are used up as they are sent, so a
  // second request would find fewer of them. When `ends` is false, the stream stays open but
  // silent after its last piece.
  service.answer = () => new Response(new ReadableStream({
    async pull(controller) {
      const piece = pieces.shift();
      if (!piece) return ends ? controller.close() : new Promise(() => undefined);
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      controller.enqueue(new TextEncoder().encode(piece));
    },
  }));
  const read = async () => (await patchedFetch(path, init)).text().catch((error: Error) => error.name);
  const both = Promise.all([read(), read()]);
  // 120 seconds outlast the longest case, two pauses of 50 seconds.
  for (let second = 0; second < 120; second++) await vi.advanceTimersByTimeAsync(1000);
  expect(await both).toEqual([outcome, outcome]);
  vi.useRealTimers();
});

test('a read of the next user doesn’t share the reply to the previous one', async () => {
  const answers: (() => void)[] = [];
  service.answer = ({ headers }) => new Promise((resolve) => answers.push(() => resolve(new Response(headers.get('Authorization')))));
  const ask = async () => (await patchedFetch(path)).text();
  const earlier = ask();
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  // Only the token changes, not the address. As the key of a shared read contains both, the second
  // read can't join the first, which is still waiting.
  saveTokens({ access: 'next', access_exp_sec: nowSec() + 3600 });
  const next = ask();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers.forEach((answer) => answer());
  expect(await Promise.all([earlier, next])).toEqual(['Bearer token', 'Bearer next']);
});

/** Simulates an upload that has ended. */
function upload(): void {
  // The `describe` block for XMLHttpRequest below runs while tests are collected, so the prototype
  // is already patched here and its innermost `send` only records. The patched `send` adds its
  // `readystatechange` listener before the token check, so the event can follow at once.
  // `readyState` is overridden because no real request gets that far.
  const request = new XMLHttpRequest();
  request.open('POST', path);
  request.send();
  Object.defineProperty(request, 'readyState', { value: XMLHttpRequest.DONE });
  request.dispatchEvent(new Event('readystatechange'));
}

test.each([
  ['a change', () => patchedFetch(path, { method: 'POST' })],
  ['an upload', upload],
])('a read after %s doesn’t share the reply to one from before it', async (_, change) => {
  const late: ((response: Response) => void)[] = [];
  service.answer = ({ method }) => (method === 'GET' ? new Promise((answer) => late.push(answer)) : Response.json({ ok: true }));
  const read = async () => (await patchedFetch(path)).text();
  const before = read();
  await vi.waitFor(() => expect(late).toHaveLength(1));
  await change();
  const after = [read(), read()];
  await vi.waitFor(() => expect(late).toHaveLength(2));
  // The old read ends after the change has cleared the shared reads and a newer one has taken its
  // key. It must not remove that newer entry: `joined` would then send a third request.
  late[0]!(new Response('old'));
  expect(await before).toBe('old');
  const joined = read();
  late[1]!(new Response('new'));
  expect(await Promise.all([...after, joined])).toEqual(['new', 'new', 'new']);
  expect(late).toHaveLength(2);
});

const signIn = (id: string) =>
  saveTokens({ access: `token of ${id}`, access_exp_sec: nowSec() + 3600, refresh: id, refresh_exp_sec: nowSec() + 9000, user: { id } });

test('a pending read fails when another user signs in', async () => {
  signIn('A');
  service.answer = () => new Promise(() => undefined);
  const reading = read(path);
  signIn('B');
  await expect(reading).rejects.toMatchObject({ status: 0, isRefusal: false });
});

test('a refused upload isn’t repeated as the user who has signed in meanwhile in another tab', async () => {
  signIn('A');
  service.answer = () => {
    // The other user signs in while the upload is on its way. After the 401, `accessOf` sees
    // another owner and gives null, so the first response is returned and the form isn't sent
    // again with B's token.
    signIn('B');
    return Response.json({ ok: false }, { status: 401 });
  };
  expect((await patchedFetch(path, { method: 'POST', body: new FormData() })).status).toBe(401);
  expect(service.calls.map(({ headers }) => headers.get('Authorization'))).toEqual(['Bearer token of A']);
});

test('a rate limit blocks only reads, for the given time within limits; those of the screens wait for its end', async () => {
  vi.useFakeTimers();
  // Without a header, or with 0, the wait is 5 seconds; other values are brought into the range
  // from 1 to 20, so 60 becomes 20 and 0.5 becomes 1.
  for (const [retryAfter, seconds] of [[null, 5], ['0', 5], ['60', 20], ['0.5', 1]] as const) {
    service.answer = () => Response.json({ ok: false }, { status: 429, headers: retryAfter ? { 'Retry-After': retryAfter } : {} });
    await patchedFetch(path, { method: 'POST' });
    service.answer = () => Response.json({ ok: true });
    vi.advanceTimersByTime(seconds * 1000 - 1);
    // One millisecond is left. The reply is made up locally and doesn't extend the limit, so the
    // read after the last millisecond goes through.
    const held = await patchedFetch(path);
    expect([held.status, (await held.json()).error.code]).toEqual([429, 'QUOTA_RATE_LIMITED']);
    expect((await patchedFetch(path, { method: 'POST' })).status).toBe(200);
    vi.advanceTimersByTime(1);
    expect((await patchedFetch(path)).status).toBe(200);
  }
  vi.stubGlobal('fetch', patchedFetch);
  // The 429 has no `Retry-After`, so reads are held for 5 seconds; the 5.5 seconds below leave
  // time for the repeat.
  const answers = [429, 200];
  service.answer = () => Response.json({ ok: true, data: { a: 1 } }, { status: answers.shift() });
  const reading = read(path);
  await vi.advanceTimersByTimeAsync(5500);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  expect(await reading).toEqual({ a: 1 });
});

// `force=10` must not count as `force=1`, so it keeps the plain 30 seconds. The body of 500,000
// characters gets 50 seconds more than the tiny one, and a caller's 20 ms is raised to a full
// second.
test.each([
  ['/api/v1/kestrix/agent/chat/stream', { method: 'POST' }, 45_000],
  ['/api/v1/kestrix/translate/tts', { method: 'POST' }, 60_000],
  ['/api/v1/kestrix/ai/asr?x=1', { method: 'POST' }, 90_000],
  ['/api/v1/kestrix/aggregates/monthly-report?a=1&force=1', {}, 180_000],
  ['/api/v1/kestrix/aggregates/monthly-report?force=10', {}, 30_000],
  [path, { method: 'POST', body: new FormData() }, 180_000],
  [path, { method: 'POST', body: '{}' }, 30_000],
  [path, { method: 'POST', body: ' '.repeat(500_000) }, 80_000],
  [path, { __kestroTimeoutMs: 20 }, 1000],
])('the time limit of %s', (url, init, ms) => expect(requestTimeoutMs(url, init)).toBe(ms));

describe('an XMLHttpRequest', () => {
  const headers: string[][] = [];
  const sentBodies: unknown[] = [];
  const target = XMLHttpRequest.prototype;
  // The recorders have to be in place before `patchRequestObject`, which keeps the methods it
  // finds and calls them at the end. Installed later, they would replace the patch itself.
  target.setRequestHeader = (name, value) => void headers.push([name, value]);
  target.send = (body) => void sentBodies.push(body);
  patchRequestObject();

  beforeEach(() => {
    headers.length = 0;
    sentBodies.length = 0;
  });

  test('gets one app key and the token before it is sent', async () => {
    const request = new XMLHttpRequest();
    request.open('POST', path);
    // The patch compares names in lower case and drops a header that already has the same value,
    // so its own `X-App-Key` isn't recorded a second time.
    request.setRequestHeader('x-app-key', APP_KEY);
    request.send('body');
    await vi.waitFor(() => expect(sentBodies).toEqual(['body']));
    expect(headers).toEqual([['x-app-key', APP_KEY], ['Authorization', 'Bearer token']]);
  });

  test('sends nothing when it was aborted during the token check', async () => {
    const request = new XMLHttpRequest();
    const aborted = vi.fn();
    request.addEventListener('abort', aborted);
    request.open('POST', path);
    request.send('body');
    request.abort();
    // Gives the token check time to end, as a late `send` would only show then. The real request
    // never started, so the patch itself dispatches the `abort` event.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(sentBodies).toEqual([]);
    expect(aborted).toHaveBeenCalledOnce();
  });
});
