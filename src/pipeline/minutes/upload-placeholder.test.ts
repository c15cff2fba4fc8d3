/*
 * Checks that placeholders waiting in the module's one list leave it singly, by native id or
 * through their own remover.
 */
import { expect, test } from 'vitest';
import { placeholderNativeIds, placeholderRows, putPlaceholder, takePlaceholder } from './upload-placeholder';

test('a recording that is still being uploaded keeps its row when a later upload has finished', () => {
  putPlaceholder({ nativeId: 'long' });
  putPlaceholder({ nativeId: 'short' });
  const shown = placeholderRows().map(({ recId, nativeId }) => [recId, nativeId]);
  expect(shown).toEqual([['__uploading__', 'short'], ['__uploading__1', 'long']]);
  expect(takePlaceholder('rec', 'short')).toBe('short');
  expect(placeholderNativeIds()).toEqual(['long']);
  expect(takePlaceholder('rec', 'an older one')).toBe('');
  expect(takePlaceholder('rec')).toBe('long');

  // Without native ids both match, so `takePlaceholder` removes neither and returns an empty
  // string; `takeDown` then removes only its own.
  putPlaceholder({ title: '长' });
  const takeDown = putPlaceholder({ title: '短' });
  takePlaceholder('rec');
  takeDown();
  expect(placeholderRows().map(({ title }) => title)).toEqual(['长']);
});
