/*
 * Checks how token pairs are renewed and how account calls behave around that: which requests wait
 * for a refresh, when a failed one is repeated, and what a late reply may still change after the
 * user has. A test stores a session, sets `service.answer`, and then looks at the recorded
 * requests or at the stored tokens and profile. Where seconds or minutes must pass, fake timers
 * are advanced in steps and turned off again before real requests or waits follow.
 */
import { service } from '../service.fixture';
import { beforeEach, expect, test, vi } from 'vitest';
import { KestroAuth } from './auth';
import { patchedFetch } from '../request';
import { holdReload, mayReload } from '../reload';
import { ensureFreshToken } from './renewal';
import { loadTokens, nowSec, saveTokens } from './tokens';
import { deletedUser } from '../user-change';

const path = '/api/v1/kestrix/records';
/**
 * Both times count from now. Negative ones give a pair that has already expired by the device's
 * clock.
 */
const session = (name: string, seconds: number, refreshSeconds = 10_000) => ({
  access: `${name}-access`, access_exp_sec: nowSec() + seconds, refresh: `${name}-refresh`, refresh_exp_sec: nowSec() + refreshSeconds,
});

/** A session that began a while ago. */
function hold(old: ReturnType<typeof session>) {
  // Storing a pair treats it as new and may lengthen its life, as the test with the wrong clock
  // expects. The expiry times are therefore written once more, so that a pair with 5 s left has
  // just that.
  saveTokens(old);
  localStorage.setItem('kestro_access_exp', String(old.access_exp_sec));
  localStorage.setItem('kestro_refresh_exp', String(old.refresh_exp_sec));
}

beforeEach(() => {
  service.reset();
  // Marks the device as reported. Its report would otherwise go out with the first valid token and
  // add to `service.calls`, whose length is checked below.
  localStorage.setItem('kestro_device_info_v2', '1');
});

test.each([
  ['', (pair: object) => pair],
  [', whose pair is in an envelope like other data', (data: object) => ({ ok: true, data })],
])('fifty reads on an expired token share one refresh%s, and each succeeds once', async (_, replyWith) => {
  hold(session('old', 5));
  service.answer = ({ url, headers }) =>
    url.endsWith('auth/refresh')
      ? Response.json(replyWith(session('new', 3600)))
      : Response.json({ ok: headers.get('Authorization') === 'Bearer new-access' });
  const replies = await Promise.all(Array.from({ length: 50 }, async (_, index) => (await patchedFetch(`${path}/${index}`)).json()));
  expect(replies).toEqual(Array(50).fill({ ok: true }));
  expect(service.to('auth/refresh')).toHaveLength(1);
  // 50 reads and one refresh: each read waited and was sent once, with the new token.
  expect(service.calls).toHaveLength(51);
});

test('reads refused one after another share one refresh too', async () => {
  // By the clock this token lasts another hour, so only the replies with 401 can set off a
  // refresh.
  saveTokens(session('old', 3600));
  service.answer = async ({ url, headers }) => {
    if (url.endsWith('auth/refresh')) return Response.json(session('new', 3600));
    if (headers.get('Authorization') === 'Bearer new-access') return Response.json({ ok: true });
    // The refusals come after 0, 10, 50 and 100 ms. The later ones can arrive when the refresh set
    // off by the first is over; their reads must then be repeated with the token stored by it, not
    // renew that one again.
    await new Promise((resolve) => setTimeout(resolve, 10 * Number(url.split('/').pop())));
    return Response.json({ ok: false }, { status: 401 });
  };
  const statuses = await Promise.all([0, 1, 5, 10].map(async (index) => (await patchedFetch(`${path}/${index}`)).status));
  expect(statuses).toEqual([200, 200, 200, 200]);
  expect(service.to('auth/refresh')).toHaveLength(1);
});

test.each([
  ['access for 10 s more is used as it is', 10, 10_000, 'old-access'],
  ['access for 9 s waits for a refresh', 9, 10_000, 'new-access'],
  ['a refresh token for 30 s more is too late', 5, 30, 'old-access'],
  ['a refresh token for 31 s is used', 5, 31, 'new-access'],
])('token check: %s', async (_, seconds, refreshSeconds, access) => {
  // Sets the clock to a whole second, so that 9 and 10 s, or 30 and 31 s, are met exactly and
  // don't slip by one during the test.
  vi.setSystemTime(Math.floor(Date.now() / 1000) * 1000);
  service.answer = () => Response.json(session('new', 3600));
  hold(session('old', seconds, refreshSeconds));
  expect((await ensureFreshToken()).access).toBe(access);
  vi.useRealTimers();
});

test.each([
  ['by months', -90 * 86_400, -60 * 86_400],
  // Every request would renew it, and each time a lost reply could end it.
  ['by almost as long as it lasts', 200, 30 * 86_400],
])('on a device whose clock is ahead %s, a new session lasts all the same', async (_, seconds, refreshSeconds) => {
  // Stored without `hold`, since the expiry times that `saveTokens` itself works out are what is
  // tested here.
  saveTokens(session('new', seconds, refreshSeconds));
  await ensureFreshToken();
  expect(service.calls).toEqual([]);
  // In the first case the given expiry is 60 days past by this clock. The stored one must still
  // lie more than a day ahead.
  expect(loadTokens().refresh_exp).toBeGreaterThan(nowSec() + 86_400);
});

/** In steps, so that what waits for a reply's body notices each. */
async function silence(seconds: number) {
  for (let second = 0; second < seconds; second++) await vi.advanceTimersByTimeAsync(1000);
}

test('the page isn’t reloaded during a token refresh; one whose reply breaks off blocks nothing for good', async () => {
  vi.useFakeTimers();
  hold(session('old', 5));
  // The head arrives with status 200, but the body neither delivers anything nor ends.
  service.answer = () => new Response(new ReadableStream());
  // `allSettled` takes the rejection from the start. It comes while the timers are advanced,
  // before the test awaits the result.
  const asked = Promise.allSettled([patchedFetch(path)]);
  await vi.waitFor(() => expect(service.to('auth/refresh')).toHaveLength(1));
  // A reload now could lose the new pair although the service has already used up the old refresh
  // token.
  expect(mayReload()).toBe(false);
  await silence(12);
  expect(await asked).toMatchObject([{ status: 'rejected' }]);
  expect(mayReload()).toBe(true);
  vi.useRealTimers();
  // The failed refresh must not stay behind as the shared one: this request needs another, and
  // gets it.
  service.answer = ({ url }) => Response.json(url.endsWith('auth/refresh') ? session('new', 3600) : { ok: true });
  expect((await patchedFetch(path)).status).toBe(200);
});

test('a sign-in whose reply breaks off fails, so that it can be repeated', async () => {
  vi.useFakeTimers();
  service.answer = () => new Response(new ReadableStream());
  // Only the first of the two would store tokens, but both must give up on a body that doesn't
  // end.
  const asked = Promise.allSettled([KestroAuth.verifySms('13800138000', '123456'), KestroAuth.sendSms('13800138000')]);
  await vi.waitFor(() => expect(service.calls).toHaveLength(2));
  await silence(12);
  expect(await asked).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  vi.useRealTimers();
});

test.each([
  ['an early refresh', 100],
  ['a refresh that requests wait for,', 5],
])('%s whose reply is lost is repeated before the service takes its token for a stolen one', async (_, seconds) => {
  vi.useFakeTimers();
  hold(session('old', seconds));
  const started = Date.now();
  let isLost = true;
  service.answer = ({ url }) => {
    if (!url.endsWith('auth/refresh')) return Response.json({ ok: true });
    // `fetch` rejects with a TypeError when there is no reply. The page can't tell whether the
    // service has renewed the pair.
    if (isLost) throw new TypeError('Failed to fetch');
    return Response.json(session('new', 3600));
  };
  /** In steps too: the browser's locks take real time. */
  const untilAsked = (times: number) => vi.waitFor(async () => {
    // A failed comparison makes `waitFor` call this again, so fake time moves on until the
    // expected number of requests is there.
    await silence(1);
    // Each try sends the same token, because the old pair stays stored until a reply brings the
    // next one.
    expect(service.to('auth/refresh').map(({ body }) => body)).toEqual(Array(times).fill({ refresh_token: 'old-refresh' }));
  });
  // With 100 s left, the reads go out beside the refresh; with 5 s, they depend on it and may
  // fail. Either outcome is fine here.
  await Promise.allSettled([patchedFetch(path), patchedFetch(`${path}/1`), untilAsked(1)]);
  await untilAsked(2);
  isLost = false;
  await untilAsked(3);
  // Measured on the fake clock: all three tries must fall within a minute of the start.
  expect(Date.now() - started).toBeLessThan(60_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(loadTokens().access).toBe('new-access'));
});

test.each([
  ['has no reply', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['a gateway has given up waiting for', () => Promise.resolve(new Response('', { status: 504 }))],
])('after a minute of refusals, a refresh is repeated every 40 s; as soon as ever after one that %s', async (name, lost) => {
  vi.useFakeTimers();
  hold(session(name, 5));
  const refusedAfter = (ms: number) => () => new Promise<Response>((resolve) => {
    setTimeout(() => resolve(new Response('', { status: 503 })), ms);
  });
  // When the latest refresh was sent. It is kept across calls of `pauses`, so the first number of
  // each list is the pause that the previous kind of answer has led to.
  let asked = Date.now();
  /** The pauses before the next refreshes, in tens of seconds. */
  const pauses = async (count: number, answer: () => Promise<Response>) => {
    const found: number[] = [];
    service.answer = () => {
      // Rounding absorbs the steps of one second: 12 s counts as 1, and 38 s as 4.
      found.push(Math.round((Date.now() - asked) / 10_000));
      asked = Date.now();
      return answer();
    };
    while (found.length < count) {
      await vi.advanceTimersByTimeAsync(1000);
      // The browser's locks take real time: this answer comes after theirs.
      await navigator.locks.query();
    }
    return found;
  };
  // Sets off the first refresh. The test asks for none after it, so the repeats must come by
  // themselves.
  ensureFreshToken().catch(() => undefined);
  // The first refresh goes out at once, hence the 0. Six pauses of about 10 s make up the minute,
  // and after that they last about 40 s.
  expect(await pauses(9, refusedAfter(0))).toEqual([0, 1, 1, 1, 1, 1, 1, 4, 4]);
  // Pauses count from one request to the next: a refusal that takes 25 s still leaves 40 s between
  // them, not 65.
  expect(await pauses(2, refusedAfter(25_000))).toEqual([4, 4]);
  // The 4 still follows from the last refusal; the 1 is the short pause after the lost reply.
  expect(await pauses(2, lost)).toEqual([4, 1]);
  // The 1 belongs to the lost reply before. A request that gets no answer at all stays open for a
  // while, and the next one follows about 40 s after it began.
  expect(await pauses(3, () => new Promise(() => undefined))).toEqual([1, 4, 4]);
  // After the 4 left from the unanswered request, refusals lead to short pauses again: the minute
  // of refusals is counted anew.
  expect(await pauses(3, refusedAfter(0))).toEqual([4, 1, 1]);
  await pauses(1, () => Promise.resolve(Response.json(session('new', 3600))));
  await silence(1);
  expect(loadTokens().access).toBe('new-access');
  vi.useRealTimers();
});

test('a late reply to a token refresh doesn’t undo a logout', async () => {
  // With 100 s left, the read doesn't wait, and the refresh is still open when the user logs out.
  hold(session('old', 100));
  let finish!: (response: Response) => void;
  service.answer = ({ url }) => (url.endsWith('auth/refresh') ? new Promise((resolve) => (finish = resolve)) : Response.json({ ok: true }));
  await patchedFetch(path);
  await vi.waitFor(() => expect(service.to('auth/refresh')).toHaveLength(1));
  await KestroAuth.logout();
  finish(Response.json(session('new', 3600)));
  // Lets the late reply be handled, since tokens wrongly stored by it would appear only after a
  // moment.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(loadTokens().access).toBeNull();
});

test('a refused token refresh doesn’t end a session that has begun since', async () => {
  // With 5 s left, the read waits for the refresh, whose refusal it must survive.
  hold(session('old', 5));
  let finish!: (response: Response) => void;
  service.answer = ({ url }) => (url.endsWith('auth/refresh') ? new Promise((resolve) => (finish = resolve)) : Response.json({ ok: true }));
  const read = patchedFetch(path);
  await vi.waitFor(() => expect(service.to('auth/refresh')).toHaveLength(1));
  saveTokens(session('next', 3600));
  // This refusal concerns the old refresh token, while the stored one is already that of the next
  // session.
  finish(new Response('', { status: 401 }));
  expect((await read).status).toBe(200);
  expect(service.to('records')[0]!.headers.get('Authorization')).toBe('Bearer next-access');
});

test('a profile without phone or id keeps those of the signed-in user', () => {
  saveTokens({ ...session('old', 3600), user: { id: 'anna', phone: '13800000000', is_anonymous: false } });
  // For the same id, an empty phone and a null `is_anonymous` count as not given and don't
  // overwrite what is stored.
  KestroAuth._setUser({ id: 'anna', phone: '', is_anonymous: null as unknown as undefined });
  // Without an id, the profile is taken for the signed-in user's.
  KestroAuth._setUser({ display_name: 'Anna' });
  expect(KestroAuth.getUser()).toEqual({ id: 'anna', display_name: 'Anna', phone: '13800000000', is_anonymous: false });
  // Another id means another user: nothing of the old profile may stay, or Ben would get Anna's
  // phone number.
  KestroAuth._setUser({ id: 'ben' });
  expect(KestroAuth.getUser()).toEqual({ id: 'ben' });
  // Recordings and other data note their owner's id as text.
  KestroAuth._setUser({ id: 7 as unknown as string });
  expect(KestroAuth.getUser()).toEqual({ id: '7' });
});

test.each([
  [{ user: { display_name: 'Anna', bio: null } }, { display_name: 'Anna' }],
  [{ ok: true }, { display_name: 'Anna', avatar: 'fox', bio: '' }],
  [{ message: '请稍后再试' }, { display_name: 'Anna', avatar: 'fox', bio: '…' }],
])('the stored profile after a text was deleted and the service replied %j', async (reply, profile) => {
  const identity = { id: 'anna', phone: '13800000000', is_anonymous: false };
  saveTokens({ ...session('old', 3600), user: { ...identity, display_name: 'Anna', avatar: 'fox', bio: '…' } });
  service.answer = () => Response.json(reply);
  await KestroAuth.updateProfile({ bio: '' });
  // A returned profile replaces the stored texts, so `avatar` goes. A bare `ok` puts the patch
  // into the stored profile, which empties `bio`. A message without data is a refusal despite
  // status 200 and changes nothing. Id, phone and `is_anonymous` stay in each case.
  expect(KestroAuth.getUser()).toEqual({ ...identity, ...profile });
});

test('a late reply to a profile change doesn’t replace the next user’s profile', async () => {
  const signIn = (id: string) => saveTokens({ ...session(id, 3600), user: { id } });
  signIn('anna');
  let finish!: () => void;
  // The head arrives at once and the body only with `finish`, so the user changes between the two.
  const body = new ReadableStream({
    start(stream) {
      finish = () => {
        stream.enqueue(new TextEncoder().encode('{"user":{"id":"anna"}}'));
        stream.close();
      };
    },
  });
  service.answer = () => new Response(body);
  const changed = KestroAuth.updateProfile({ bio: '…' }).catch(() => undefined);
  await new Promise((resolve) => setTimeout(resolve, 20));
  signIn('ben');
  finish();
  await changed;
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(KestroAuth.getUser()).toEqual({ id: 'ben' });
});

test('a late reply to an account deletion doesn’t sign out the next user', async () => {
  // `deleteAccount` uses `send` and thus the global `fetch`, unlike the other account calls, so
  // the request layer has to be put in place for it.
  window.fetch = patchedFetch as typeof fetch;
  const signIn = (id: string) => saveTokens({ ...session(id, 3600), user: { id } });
  signIn('anna');
  let finish!: (response: Response) => void;
  service.answer = () => new Promise((resolve) => (finish = resolve));
  const deletion = KestroAuth.deleteAccount().catch(() => undefined);
  await vi.waitFor(() => expect(service.to('auth/me/delete')).toHaveLength(1));
  signIn('ben');
  finish(Response.json({ ok: true }));
  await deletion;
  // `signOut` acts on whoever is signed in when it runs. After this reply it would clear Ben's
  // tokens and note him as the deleted user.
  expect([loadTokens().access, deletedUser()]).toEqual(['ben-access', null]);
});

test('a refused account deletion keeps the session and tells why', async () => {
  saveTokens(session('old', 3600));
  service.answer = () => Response.json({ message: '还有未完成的订单' }, { status: 409 });
  await expect(KestroAuth.deleteAccount()).rejects.toThrow('还有未完成的订单');
  // The refusal rejects before `signOut` is reached, so the tokens stay.
  expect(loadTokens().access).toBe('old-access');
});

test.each([
  ['an earlier deletion got no answer', 'anna', true],
  ['no deletion was tried before', 'ben', false],
])('an account whose session has ended counts as deleted only if %s', async (_, tried, isDeleted) => {
  window.fetch = patchedFetch as typeof fetch;
  // An ended session reloads the page.
  holdReload('test');
  const signIn = (id: string) => saveTokens({ ...session('old', 3600), user: { id } });
  // The 504 leaves open whether the deletion happened, and the user who tried is remembered. That
  // memory outlasts a test: Ben's try in the second case also replaces the Anna left by the first.
  signIn(tried);
  service.answer = () => new Response('', { status: 504 });
  await expect(KestroAuth.deleteAccount()).rejects.toThrow();
  signIn('anna');
  // The refresh is refused with 401 as well, which ends the session and clears its tokens.
  // `deleteAccount` takes a 401 for success only in that state, and only if the same user's
  // earlier try is still unanswered.
  service.answer = () => Response.json({ ok: false, error: { message: '请先登录' } }, { status: 401 });
  expect(await KestroAuth.deleteAccount().then(() => true, () => false)).toBe(isDeleted);
  expect(deletedUser()).toBe(isDeleted ? 'anna' : null);
});
