/*
 * Fills localStorage, then checks which saves may push out a stored cache.
 */
import { expect, test } from 'vitest';
import { loadItem, saveItem } from './storage';

test('in a full localStorage, caches are removed for data that exists only there, but not for other caches', () => {
  localStorage.clear();
  saveItem('kx_list_cache_v1', 'x'.repeat(1000));
  // Sizes halve from 4,194,304 to 1, stored or refused, to use up the remaining room.
  for (let size = 4_194_304; size >= 1; size /= 2) {
    try {
      localStorage.setItem(`other ${size}`, 'x'.repeat(size));
    } catch {
      // the next one is smaller
    }
  }
  expect(saveItem('od_ag_cache_v1', 'x'.repeat(100))).toBe(false);
  expect(loadItem('kx_list_cache_v1')).not.toBeNull();
  // This key isn't in SPARE, so the list cache goes and the second try fits.
  expect(saveItem('od_talk_unsaved', 'x'.repeat(100))).toBe(true);
  expect(loadItem('od_talk_unsaved')).toHaveLength(100);
  localStorage.clear();
});
