import { expect, test } from 'vitest';
import { extrasOf, keepExtras } from './extras';

const saved = { gender: '女', bio: '在杭州' };
const storedAs = (user: object) => localStorage.setItem('kestro_user', JSON.stringify({ id: 'anna', ...user }));

test('fields that the service doesn’t store are kept on the device, even if it returns an empty text', () => {
  storedAs({ bio: '' });
  keepExtras(saved);
  expect(extrasOf({ id: 'anna', bio: '' })).toEqual(saved);
});

test('a text deleted on another device stays deleted', () => {
  storedAs(saved);
  keepExtras(saved);
  expect(extrasOf({ id: 'anna', gender: '女', bio: '' })).toEqual({ gender: '女', bio: '' });
});
