/*
 * Checks at the level of `fetch` that requests share a token refresh and that a logout outlasts
 * one. The replaced `window.fetch` records each call and leaves the reply to `answer`, which a
 * test sets before its first request. Tokens are kept in localStorage, so it is emptied before
 * each test together with the recorded calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';

const path = '/api/v1/kestrix/records';
const calls: { url: string; headers: Headers }[] = [];
let answer: (url: string, headers: Headers) => Response | Promise<Response>;

// The layer keeps the platform's request function when it loads, so the stand-in must be there first.
window.fetch = async (input, init) => {
  const call = { url: String(input), headers: new Headers(init?.headers) };
  calls.push(call);
  return answer(call.url, call.headers);
};
const { patchedFetch } = await import('./request');
const { KestroAuth } = await import('./auth');
const { loadTokens, nowSec, saveTokens } = await import('./tokens');

const session = (name: string, seconds: number) => ({
  access: `${name}-access`, access_exp_sec: nowSec() + seconds, refresh: `${name}-refresh`, refresh_exp_sec: nowSec() + 10_000,
});
const refreshes = () => calls.filter(({ url }) => url.endsWith('auth/refresh'));

beforeEach(() => {
  localStorage.clear();
  calls.length = 0;
});

test('fifty reads on an expired token share one refresh and each succeeds once', async () => {
  // With less than 10 s left, reads wait for the refresh instead of going out beside it.
  saveTokens(session('old', 5));
  answer = (url, headers) => {
    if (url.endsWith('auth/refresh')) return Response.json(session('new', 3600));
    return Response.json({ ok: headers.get('Authorization') === 'Bearer new-access' });
  };
  const replies = await Promise.all(Array.from({ length: 50 }, async (_, index) => (await patchedFetch(`${path}/${index}`)).json()));
  expect(replies).toEqual(Array(50).fill({ ok: true }));
  expect(refreshes()).toHaveLength(1);
  // One refresh and 50 reads: none went out with the old token first and had to be repeated.
  expect(calls).toHaveLength(51);
});

test('a refresh that was under way does not undo a logout', async () => {
  // 100 s is enough to send the read at once but below the 300 s for an early refresh, which
  // therefore runs in the background.
  saveTokens(session('old', 100));
  let finish!: (response: Response) => void;
  answer = (url) => (url.endsWith('auth/refresh') ? new Promise((resolve) => (finish = resolve)) : Response.json({ ok: true }));
  await patchedFetch(path);
  await vi.waitFor(() => expect(refreshes()).toHaveLength(1));
  await KestroAuth.logout();
  finish(Response.json(session('new', 3600)));
  // Gives the late reply time to be handled; a check made at once would pass even if the tokens
  // were stored afterwards.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(loadTokens().access).toBeNull();
});
