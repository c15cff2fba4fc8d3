import { expect, test } from 'vitest';
import { extrasOf, keepExtras } from './extras';

test('what was taken out on another device stays out; what the service says nothing of is kept here', () => {
  localStorage.setItem('kestro_user', '{"id":"anna"}');
  keepExtras({ gender: '女', bio: '在杭州' });
  expect(extrasOf({ id: 'anna', bio: '' })).toEqual({ gender: '女', bio: '' });
});
