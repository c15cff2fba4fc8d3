/*
 * Checks which profile texts return from the device copy and which stay deleted. The tests store a
 * session user, write a copy, then read the profile from a later answer of the service.
 */
import { expect, test } from 'vitest';
import { extrasOf, keepExtras, tidyExtras } from './extras';

const saved = { gender: '女', bio: '在杭州' };
const storedAs = (user: object) => localStorage.setItem('kestro_user', JSON.stringify({ id: 'anna', ...user }));

test('fields that the service doesn’t store are kept on the device, even if it returns an empty text', () => {
  storedAs({ bio: '' });
  keepExtras(saved);
  expect(extrasOf({ id: 'anna', bio: '' })).toEqual(saved);
});

test.each([
  ['', () => keepExtras(saved)],
  [', also if the service has shortened it', () => keepExtras({ ...saved, bio: '在杭州，周末爬山' })],
  [', also if the earlier version has copied it', () => {
    // This copy holds both fields although the service stores them too, so `tidyExtras` has to
    // empty it.
    localStorage.setItem('kx_profile_x_anna', JSON.stringify(saved));
    tidyExtras();
  }],
])('a text deleted on another device stays deleted%s', (_, keep) => {
  storedAs(saved);
  keep();
  expect(extrasOf({ id: 'anna', gender: '女', bio: '' })).toEqual({ gender: '女', bio: '' });
});
