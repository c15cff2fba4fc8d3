import { expect, test } from 'vitest';
import { loadItem, saveItem } from './storage';

test('in a full store, cached lists make room for a sign-in, and for nothing less', () => {
  localStorage.clear();
  saveItem('kx_list_cache_v1', 'x'.repeat(1000));
  for (let size = 4_194_304; size >= 1; size /= 2) saveItem(`other ${size}`, 'x'.repeat(size));
  expect(saveItem('kx_translations', 'x'.repeat(100))).toBe(false);
  expect(loadItem('kx_list_cache_v1')).not.toBeNull();
  expect(saveItem('kestro_user', 'x'.repeat(100))).toBe(true);
  expect(loadItem('kestro_user')).toHaveLength(100);
  localStorage.clear();
});
