import { expect, test } from 'vitest';
import { extrasOf, keepExtras } from './extras';

const saved = { gender: '女', bio: '在杭州' };
const storedAs = (user: object) => localStorage.setItem('kestro_user', JSON.stringify({ id: 'anna', ...user }));

test('what the service doesn’t hold is kept here, also when it gives an empty text for it', () => {
  storedAs({ bio: '' });
  keepExtras(saved);
  expect(extrasOf({ id: 'anna', bio: '' })).toEqual(saved);
});

test('what it holds and was taken out on another device stays out', () => {
  storedAs(saved);
  keepExtras(saved);
  expect(extrasOf({ id: 'anna', gender: '女', bio: '' })).toEqual({ gender: '女', bio: '' });
});
