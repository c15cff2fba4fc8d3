/*
 * Checks when two POST requests share an Idempotency-Key, and that a change still under way holds
 * back an automatic reload. The tests set the fixture's reply, send a request through `create` or
 * `send`, and then look at the headers the fixture recorded or at `mayRenew`. Unanswered keys stay
 * in memory between calls, so the order of calls in the first test matters.
 */
import { service } from './service.fixture';
import { expect, test } from 'vitest';
import { create } from './create';
import { patchedFetch } from './request';
import { send } from './service';
import { saveUser } from './session/tokens';
import { mayRenew } from './unrepeatable';

test('a request that is repeated after a lost reply has the same key', async () => {
  service.reset();
  window.fetch = patchedFetch as typeof fetch;
  const make = async (text: string, answer: () => Response) => {
    service.answer = answer;
    // Failures are swallowed because only the key that was sent matters here.
    await create('/api/v1/kestrix/preferences', { text }).catch(() => undefined);
    return service.calls.at(-1)!.headers.get('Idempotency-Key');
  };
  const lost = () => {
    throw new TypeError('connection lost');
  };
  const made = () => Response.json({ ok: true });
  const refused = () => Response.json({ ok: false, error: { code: 'TOO_LONG', message: '太长' } }, { status: 400 });
  saveUser({ id: 'anna' });
  const hers = await make('a', lost);
  saveUser({ id: 'ben' });
  const first = await make('a', lost);
  expect(first).not.toBe(hers);
  const other = await make('b', refused);
  // A 502 with an empty body is not a refusal, so the key stays for the next try.
  expect(await make('a', () => new Response('', { status: 502 }))).toBe(first);
  expect(await make('a', made)).toBe(first);
  // The refusal dropped the key of 'b' and the success that of 'a', so each later request gets a
  // new one: five different keys.
  expect(new Set([first, other, await make('a', made), await make('b', made), await make('a', made)]).size).toBe(5);
});

test('a repeated request for the same thing has the same key, though its body tells a later date', async () => {
  service.reset(() => new Response('', { status: 502 }));
  window.fetch = patchedFetch as typeof fetch;
  // The fourth argument replaces the body as identity; without it, dates 1 and 2 would count as
  // two wishes.
  for (const date of [1, 2]) await create('/api/v1/kestrix/records', { date }, undefined, 'talk').catch(() => undefined);
  const [first, second] = service.calls.map(({ headers }) => headers.get('Idempotency-Key'));
  expect(second).toBe(first);
});

test.each([true, false])('an automatic reload waits for the outcome of a change: ok = %s', async (ok) => {
  service.reset(() => Response.json({ ok }));
  const sending = send('POST', '/api/v1/kestrix/preferences');
  expect(mayRenew()).toBe(false);
  await sending.catch(() => undefined);
  expect(mayRenew()).toBe(true);
});
