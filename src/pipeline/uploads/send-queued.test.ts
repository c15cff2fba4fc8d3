/*
 * Runs scans and manual retries on the real queue, with the shell, the network and the time of day
 * replaced. Before each test the queue is emptied and gets three native recordings, all due at
 * once. A test sets `answer` for uploads and `outage` for other requests, moves `clock`, and then
 * compares `sent`, the ids that reached the shell in order, with what the queue still holds. The
 * clock isn't reset between tests: only its steps matter.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core';
import { saveTokens } from '../../net/session/tokens';
import { heldIds } from './upload-store';
import { enqueue, removeQueued, summary } from './queued-uploads';
import { retryUpload, scan, scanAutomatically, sendNow } from './send-queued';

const NOW = Date.now;
/** Added to the time of day, to skip the pauses between tries. */
let clock = 0;
let sent: string[] = [];
/** The service's answer to an upload. */
let answer = { status: 200, body: '' };
/** What the service, or a network without internet access, answers to everything else. */
let outage: typeof answer | null = null;

beforeAll(() => {
  saveTokens({ access: 'token' });
  App.loadList = async () => undefined;
  Date.now = () => NOW() + clock;
  window.fetch = async (address) => {
    // Made anew for each request, because the body of a Response can be read only once.
    if (outage) return new Response(outage.body, { status: outage.status, headers: { 'Retry-After': '1' } });
    // The count endpoint may be down for weeks: it must not decide whether the service is reachable.
    if (String(address).includes('/stats')) return new Response('<html>Bad gateway', { status: 502 });
    return Response.json({ ok: false, error: { code: 'NOT_FOUND' } });
  };
  window.KestroNative = {
    async uploadRecording(id) {
      sent.push(id);
      // Read at the time of the call, so a test can change the answer between two scans.
      return { ok: true, ...answer };
    },
  };
});
afterAll(() => void (Date.now = NOW));

beforeEach(async () => {
  for (const { id } of (await summary()).items) await removeQueued(id);
  for (const id of ['one', 'two', 'three']) {
    // With a token saved, an item would by default wait for the first pause; isUntried makes it
    // due now.
    await enqueue('native', { id, client_ref: id, title: '', duration_sec: 60, dft: '' }, { isUntried: true });
  }
  sent = [];
});

const accepts = { status: 200, body: '{"ok":true,"data":{"id":"record"}}' };
/**
 * Longer than the longest pause of half an hour and the manual cooldown of five minutes, so
 * neither holds up the next step.
 */
const inAnHour = () => (clock += 3_600_000);
const stopped = async () => {
  const { items } = await summary();
  return items.filter(({ failed }) => failed).map(({ nativeId, lastError }) => `${nativeId}: ${lastError}`);
};

test('a refused account pauses all uploads until the user’s retry of one succeeds', async () => {
  answer = { status: 429, body: '{"ok":false,"error":{"code":"QUOTA_EXCEEDED","message":"本月额度已用完"}}' };
  await scan('boot');
  inAnHour();
  await scanAutomatically('periodic');
  // Two and three are still waiting and due, yet an hour later they haven't been sent: the refusal
  // of one holds them back.
  expect([sent, await stopped()]).toEqual([['one'], ['one: 本月额度已用完']]);
  answer = accepts;
  await retryUpload((await summary()).items[0]!.id);
  // The retry's success also sends the other two before retryUpload resolves.
  expect([sent, (await summary()).items]).toEqual([['one', 'one', 'two', 'three'], []]);
});

test('a changed clock ends the pause after a refusal', async () => {
  answer = { status: 402, body: '{"ok":false,"error":{"code":"PAYMENT_REQUIRED","message":"会员已到期"}}' };
  await scan('boot');
  answer = accepts;
  clock -= 12 * 3_600_000;
  await scanAutomatically('periodic');
  // One appears only for its refused try and stays stopped. The others were due before the change;
  // their times now lie about twelve hours ahead, which isDue counts as due.
  expect(sent).toEqual(['one', 'two', 'three']);
});

test('recordings that the new list has aren’t uploaded again, unless the shell can’t delete them', async () => {
  const { loadList } = App;
  const shell = window.KestroNative!;
  App.loadList = async () => void (App.records = ['one', 'two'].map((key) => ({ id: `record of ${key}`, metadata: { client_ref: key } })));
  // The shell still lists two after the request to delete it, so two isn't taken as delivered and
  // gets uploaded. One is gone from that list and needs no upload.
  window.KestroNative = { ...shell, discardRecording: async () => undefined, listRecoverable: async () => ({ items: [{ id: 'two' }] }) };
  answer = accepts;
  await scan('boot');
  expect(sent).toEqual(['two', 'three']);
  // The usual loadList leaves App.records alone: with these records left in place, the one and two
  // of later tests would count as listed.
  Object.assign(App, { loadList, records: [] });
  window.KestroNative = shell;
});

test('a list that never comes holds up the uploads for ten seconds', async () => {
  const loading = vi.spyOn(App, 'loadList').mockReturnValue(new Promise(() => undefined));
  answer = accepts;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const scanning = scan('boot');
  // Time may advance only once the scan is waiting for the list; otherwise its time limit might
  // not be running yet.
  await vi.waitFor(() => expect(loading).toHaveBeenCalledOnce());
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  // Timers that the scan sets from here on must fire by themselves, or awaiting it could hang.
  vi.useRealTimers();
  expect(await scanning).toMatchObject({ succeeded: 3 });
  loading.mockRestore();
});

test('a missing answer of the shell holds up the other uploads for two minutes, and can be retried', async () => {
  const { uploadRecording } = window.KestroNative!;
  const hang = vi.fn(() => new Promise<never>(() => undefined));
  window.KestroNative!.uploadRecording = (id, ...rest) => (id === 'one' ? hang() : uploadRecording!(id, ...rest));
  answer = accepts;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const scanning = scan('boot');
  await vi.waitFor(() => expect(hang).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(120_000);
  vi.useRealTimers();
  expect(await scanning).toMatchObject({ failed: 1, succeeded: 2 });
  // The first upload is still running.
  expect(await scan('periodic')).toMatchObject({ skipped: 1 });
  window.KestroNative!.uploadRecording = uploadRecording;
  // The scan gave up waiting after two minutes, but the upload is still listed as running. An hour
  // takes it past the 15 minutes of LATE_MS.
  inAnHour();
  const [item] = (await summary()).items;
  expect(item).toMatchObject({ nativeId: 'one', isLate: true });
  // The hanging promise never settles, so this passes only if the retry drops the old wait and
  // asks the shell again.
  await retryUpload(item!.id);
  expect((await summary()).items).toEqual([]);
});

const tooMany = { status: 429, body: '{"ok":false,"error":{"code":"QUOTA_RATE_LIMITED","message":"exceeded 200 req/min"}}' };

test.each([
  ['a day without internet access', 24, { status: 200, body: '<html>Log in to this network' }],
  ['a service that refuses all requests as too many', 9, tooMany],
  ['a gateway that does so in its own words', 9, { status: 429, body: '{"message":"API rate limit exceeded"}' }],
])('%s uses up no tries, and uploads nothing in vain', async (_, hours, reply) => {
  // Uploads and all other requests get the same reply, so nothing shows that the service can be
  // reached.
  answer = outage = reply;
  // Each case lasts more than eight hours: if every hourly scan cost a try, a recording would have
  // used up its eight and stopped.
  for (let hour = 0; hour < hours; hour++) {
    await scanAutomatically('periodic');
    inAnHour();
  }
  expect([sent, await stopped()]).toEqual([['one'], []]);
  answer = accepts;
  outage = null;
  await scanAutomatically('periodic');
  expect((await summary()).items).toEqual([]);
});

test('while only uploads are refused as too many, each recording has eight tries', async () => {
  answer = tooMany;
  for (let hour = 0; hour < 30; hour++) {
    await scanAutomatically('periodic');
    inAnHour();
  }
  // Three recordings with eight tries each make 24 uploads. The 30 scans would suffice even with
  // one upload per scan, and any further try would raise the count.
  expect([sent.length, (await stopped()).length]).toEqual([24, 3]);
});

test('a recording that the disk has refused can be retried at any time, and is stored as soon as there is room', async () => {
  answer = accepts;
  // Empties the queue of the three native recordings, so that only the web one is left below.
  await scan('boot');
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk full', 'QuotaExceededError');
  });
  const payload = { title: '', duration_sec: 60, client_ref: 'web', dft: '', audioExt: 'webm', language: 'zh' };
  await enqueue('web', { ...payload, blob: new Blob(['said']) });
  // A plain function, for `this` must be the request. The error event fires within send, when post
  // has already set its handlers.
  const uploads = vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (this: XMLHttpRequest) {
    this.dispatchEvent(new ProgressEvent('error'));
  });
  // The clock stands still between the two tries: neither the pause after a failure nor the
  // cooldown may block the second.
  for (const tries of [1, 2]) {
    await sendNow('web');
    expect(uploads).toHaveBeenCalledTimes(tries);
  }
  expect(heldIds()).toHaveLength(1);
  put.mockRestore();
  // Nothing here asks for another save: the store has to notice by itself that put works again,
  // hence the polling in real time.
  await expect.poll(heldIds, { timeout: 8000 }).toEqual([]);
});
