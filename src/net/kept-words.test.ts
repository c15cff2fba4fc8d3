/*
 * Plays an app that ends before `localStorage` has reached the disk: the old entries are put back,
 * and `keepWords` has to bring them up to date from its database copy. The second test uses the
 * object store that the first has had created.
 */
import { openDB } from 'idb';
import { expect, test, vi } from 'vitest';
import { keepWords } from './kept-words';
import { holdReload } from './reload';
import { storedWords } from './user-data';

const signIn = (id: string) => localStorage.setItem('kestro_user', JSON.stringify({ id }));

test('what was written before the phone ended the app is there again, for its writer alone; what was sent by then is not', async () => {
  // Restoring changed words asks for a reload, which would end the test.
  holdReload('test');
  localStorage.clear();
  signIn('anna');
  localStorage.setItem('kx_unsaved_words', 'sent since');
  localStorage.setItem('kx_native_recordings', '{"a":{"marks":[1]}}');
  localStorage.setItem('od_talk_unsaved', '["the beginning of a talk"]');
  // Of a copy that was made while the phone's clock was ahead.
  localStorage.setItem('kx_words_at', String(Date.now() + 3_600_000));
  const onDisk = { ...localStorage };
  await keepWords(storedWords());
  localStorage.removeItem('kx_unsaved_words');
  localStorage.setItem('kx_mem_typed_v1', '{"question":"written since"}');
  localStorage.setItem('kx_native_recordings', '{"a":{"marks":[1,2]}}');
  localStorage.setItem('od_talk_unsaved', '["all of it"]');
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  // The copy gets the stored number plus 1, so it counts as newer than `onDisk`, though that
  // number is an hour ahead of the clock.
  await vi.waitFor(() => expect(localStorage.getItem('kx_words_at')).not.toBe(onDisk.kx_words_at));

  const startAgain = async (id: string, typedMeanwhile?: string) => {
    localStorage.clear();
    Object.assign(localStorage, onDisk);
    signIn(id);
    // Taken before she types: only what differs from `found` is laid over the copy, so "bio" joins
    // the restored "question".
    const found = storedWords();
    if (typedMeanwhile) localStorage.setItem('kx_mem_typed_v1', typedMeanwhile);
    await keepWords(found);
    return ['kx_unsaved_words', 'kx_mem_typed_v1', 'kx_native_recordings', 'od_talk_unsaved'].map((key) => localStorage.getItem(key));
  };
  // The copy has another owner, so nothing is touched.
  expect(await startAgain('ben')).toEqual(['sent since', null, '{"a":{"marks":[1]}}', '["the beginning of a talk"]']);
  expect(await startAgain('anna')).toEqual([null, '{"question":"written since"}', '{"a":{"marks":[1,2]}}', '["all of it"]']);
  // She is quicker than what brings it back.
  expect(await startAgain('anna', '{"bio":"written now"}')).toEqual([null, '{"question":"written since","bio":"written now"}', '{"a":{"marks":[1,2]}}', '["all of it"]']);
});

test('a talk that waits is not taken for one that was saved, where an earlier version made the copy', async () => {
  localStorage.clear();
  signIn('anna');
  localStorage.setItem('od_talk_unsaved', '["a talk"]');
  const database = await openDB('kx_words');
  // Its number beats the missing one, which counts as 0, so it is restored. Without `hasTalks`,
  // the talk's absence from `words` must not delete it.
  await database.put('copies', { at: Date.now(), owner: 'anna', words: {} }, 'latest');
  database.close();
  await keepWords(storedWords());
  expect(localStorage.getItem('od_talk_unsaved')).toBe('["a talk"]');
});
