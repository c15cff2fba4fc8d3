/*
 * Checks which waiting rows survive when uploads end out of order, with and without a native id to
 * tell them apart.
 */
import { expect, test } from 'vitest';
import { placeholderNativeIds, placeholderRow, putPlaceholder, takePlaceholder } from './upload-placeholder';

test('a recording that is still uploaded keeps its row when a later one has arrived', () => {
  putPlaceholder({ nativeId: 'long' });
  putPlaceholder({ nativeId: 'short' });
  expect(takePlaceholder('rec', 'short')).toBe('short');
  expect([placeholderRow()?.nativeId, placeholderNativeIds()]).toEqual(['long', ['long']]);
  expect(takePlaceholder('rec', 'an older one')).toBe('');
  expect(takePlaceholder('rec')).toBe('long');

  putPlaceholder({ title: '长' });
  const takeDown = putPlaceholder({ title: '短' });
  // Without an id both rows match, so neither is taken; takeDown then removes just its own.
  takePlaceholder('rec');
  takeDown();
  expect(placeholderRow()?.title).toBe('长');
});
