import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { saveTokens } from '../../net/session/tokens';
import { heldIds } from './offline-store';
import { enqueue, removeQueued, summary } from './queued-uploads';
import { retry, scan, scanByItself, sendNow } from './send-queued';

takeTurnsOnDisk();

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
  window.fetch = async (address) => {
    // To count a person's recordings may fail for weeks.
    if (!isReached || String(address).includes('/stats')) return new Response('<html>Log in to this network');
    return Response.json({ ok: false, error: { code: 'NOT_FOUND' } });
  };
  window.KestroNative = {
    async uploadRecording(id) {
      sent.push(id);
      return { ok: true, ...answer };
    },
  };
});
afterAll(() => void (Date.now = NOW));

beforeEach(async () => {
  for (const { id } of (await summary()).items) await removeQueued(id);
  for (const id of ['one', 'two', 'three']) await enqueue('native', { id, client_ref: id, title: '', duration_sec: 60, dft: '' }, { isUntried: true });
  sent = [];
});

const accepts = { status: 200, body: '{"ok":true,"data":{"id":"record"}}' };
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
  expect([sent, (await summary()).items]).toEqual([['one', 'one', 'two', 'three'], []]);
});

test('a clock that is set anew after a refusal keeps the others no longer', async () => {
  answer = { status: 402, body: '{"ok":false,"error":{"code":"PAYMENT_REQUIRED","message":"会员已到期"}}' };
  await scan('boot');
  answer = accepts;
  clock -= 12 * 3_600_000;
  await scanByItself('periodic');
  expect(sent).toEqual(['one', 'two', 'three']);
});

test('a shell that never answers for one recording keeps the others for two minutes; asked again, it sends that too', async () => {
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
  // It is still at it.
  expect(await scan('periodic')).toMatchObject({ skipped: 1 });
  window.KestroNative!.uploadRecording = uploadRecording;
  inAnHour();
  const [item] = (await summary()).items;
  expect(item).toMatchObject({ nativeId: 'one', isLate: true });
  await retry(item!.id);
  expect((await summary()).items).toEqual([]);
});

test('a day at a router that leads nowhere makes no recording give up, and sends none in vain', async () => {
  answer = { status: 200, body: '<html>Log in to this network' };
  isReached = false;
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

test('what the disk has refused is sent at a touch, however often that was tried, and stored as soon as there is room', async () => {
  answer = accepts;
  await scan('boot');
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk full', 'QuotaExceededError');
  });
  await enqueue('web', { title: '', duration_sec: 60, client_ref: 'web', dft: '', audioExt: 'webm', language: 'zh', blob: new Blob(['said']) });
  const uploads = vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (this: XMLHttpRequest) {
    this.dispatchEvent(new ProgressEvent('error'));
  });
  for (const tries of [1, 2]) {
    await sendNow('web');
    expect(uploads).toHaveBeenCalledTimes(tries);
  }
  expect(heldIds()).toHaveLength(1);
  put.mockRestore();
  await expect.poll(heldIds, { timeout: 8000 }).toEqual([]);
});
