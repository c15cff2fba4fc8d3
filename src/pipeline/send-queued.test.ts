/*
 * Runs the upload queue against a fake shell and a shifted clock, to see which recordings are sent
 * and which stop. Each test starts with three queued recordings, sets what the shell and the
 * network answer, and then compares the order of sends with what is left in the queue.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { App } from '../core';
import { takeTurnsOnDisk } from '../core/one-disk.fixture';
import { saveTokens } from '../net/session/tokens';
import { enqueue, removeQueued, summary } from './queued-uploads';
import { retry, scan, scanByItself } from './send-queued';

takeTurnsOnDisk();

/**
 * The real clock is kept so that the replacement below doesn't call itself, and to be put back at
 * the end.
 */
const NOW = Date.now;
/** Also lets the pause after a failure pass. */
let clock = 0;
let sent: string[] = [];
/** What the service says to an upload, and whether it can be reached at all. */
let answer = { status: 200, body: '' };
let isReached = true;

beforeAll(() => {
  saveTokens({ access: 'token' });
  App.loadList = async () => undefined;
  Date.now = () => NOW() + clock;
  window.fetch = async () => {
    if (!isReached) return new Response('<html>Log in to this network');
    return Response.json({ ok: false, error: { code: 'NOT_FOUND' } });
  };
  // The shell reports ok whatever the status, so a refusal shows only in the status and body of
  // the answer.
  window.KestroNative = {
    async uploadRecording(id) {
      sent.push(id);
      return { ok: true, ...answer };
    },
  };
});
afterAll(() => void (Date.now = NOW));

// The queue outlives a test, so leftovers are removed before the three are added; the clock is not
// set back.
beforeEach(async () => {
  for (const { id } of (await summary()).items) await removeQueued(id);
  for (const id of ['one', 'two', 'three']) await enqueue('native', { id, client_ref: id, title: '', duration_sec: 60, dft: '' }, { isUntried: true });
  sent = [];
});

const accepts = { status: 200, body: '{"ok":true,"data":{"id":"record"}}' };
/**
 * An hour outlasts both the longest back-off of 30 minutes and the five-minute cooldown of a
 * manual retry.
 */
const inAnHour = () => (clock += 3_600_000);
const stopped = async () => (await summary()).items.filter(({ failed }) => failed).map(({ nativeId, lastError }) => `${nativeId}: ${lastError}`);

test('once the account is refused, nothing else is sent in vain; the user tries one again, and all go', async () => {
  answer = { status: 429, body: '{"ok":false,"error":{"code":"QUOTA_EXCEEDED","message":"本月额度已用完"}}' };
  await scan('boot');
  inAnHour();
  await scanByItself('periodic');
  expect([sent, await stopped()]).toEqual([['one'], ['one: 本月额度已用完']]);
  answer = accepts;
  await retry((await summary()).items[0]!.id);
  // The first "one" is the refused attempt, as the list of sends isn't cleared in between.
  expect([sent, (await summary()).items]).toEqual([['one', 'one', 'two', 'three'], []]);
});

test('a day at a router that leads nowhere makes no recording give up, and sends none in vain', async () => {
  answer = { status: 200, body: '<html>Log in to this network' };
  isReached = false;
  // Were each hourly failure counted, the limit of eight tries would be used up well within the
  // day.
  for (let hour = 0; hour < 24; hour++) {
    await scanByItself('periodic');
    inAnHour();
  }
  expect([sent, await stopped()]).toEqual([['one'], []]);
  answer = accepts;
  isReached = true;
  await scanByItself('periodic');
  expect((await summary()).items).toEqual([]);
});
