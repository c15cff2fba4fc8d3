import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { allMinutes } from './read-all';

test('an export waits while the network is lost, and contains all minutes', async () => {
  const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  service.reset(({ url }) => (navigator.onLine ? new Response(url.split('/').at(-2)) : Promise.reject(new TypeError('no network'))));
  const told: number[] = [];
  const all = allMinutes(['a', 'b', 'c', 'd', 'e', 'f'], (done) => told.push(done));
  await vi.waitFor(() => expect(told).toHaveLength(4));
  isOnline.mockRestore();
  dispatchEvent(new Event('online'));
  expect(await all).toEqual(['a', 'b', 'c', 'd', 'e', 'f']);
});
