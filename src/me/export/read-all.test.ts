/*
 * Runs `readEach` against a fake service, once through a lost network and once with enough files
 * to meet the pace limit.
 */
import { API } from '../../net';
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { readEach } from './read-all';

test('an export waits while the network is lost, and contains all minutes', async () => {
  const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  // Replies with the id from the address, so the result also proves the order.
  service.reset(({ url }) => (navigator.onLine ? new Response(url.split('/').at(-2)) : Promise.reject(new TypeError('no network'))));
  const told: number[] = [];
  const all = readEach(['a', 'b', 'c', 'd', 'e', 'f'].map(API.recordExport), (done) => told.push(done));
  // Each of the four parallel readers fails once and reports its progress before it waits for the
  // network.
  await vi.waitFor(() => expect(told).toHaveLength(4));
  isOnline.mockRestore();
  dispatchEvent(new Event('online'));
  expect(await all).toEqual(['a', 'b', 'c', 'd', 'e', 'f']);
});

test('a long export leaves a part of the service’s rate limit to the screens', async () => {
  vi.useFakeTimers();
  service.reset(() => new Response('text'));
  const all = readEach(Array.from({ length: 200 }, (_, index) => API.recordExport(String(index))), () => undefined);
  const sent: number[] = [];
  while (service.calls.length < 200) {
    await vi.advanceTimersByTimeAsync(10_000);
    sent.push(service.calls.length);
  }
  vi.useRealTimers();
  expect(await all).toHaveLength(200);
  // After 60 seconds, about 150 are sent: 50 ahead, then one every 600 ms.
  expect(sent[5]).toBeLessThan(160);
});
