/*
 * Checks how corrections that aren't saved yet are stored, merged and dropped. Each
 * `UnsavedCorrections` object plays one open editor, and a new object for the same id sees what
 * the earlier ones have stored.
 */
import { service } from '../../net/service.fixture';
import { afterEach, expect, test, vi } from 'vitest';
import { App } from '../../core';
import { removeRecording } from '../../core/records/remove';
import { signIn } from '../../net/user.fixture';
import { UnsavedCorrections } from './unsaved-corrections';

signIn();
App.loadList = async () => undefined;
afterEach(() => void vi.useRealTimers());

const corrects = '第一句。第二句。第三句。';

test('unsaved corrections from two windows are merged, and removed once they are saved', () => {
  const [one, other] = [new UnsavedCorrections('a'), new UnsavedCorrections('a')];
  one.keep({ text: '第一句改。第二句。第三句。', corrects });
  other.keep({ text: '第一句。第二句。第三句改。', corrects });
  // `one` replaces the text that it stored itself, so the correction from `other` stays.
  one.keep({ text: '第一句改过。第二句。第三句。', corrects });
  const next = new UnsavedCorrections('a');
  const both = '第一句改过。第二句。第三句改。';
  expect(next.restore(corrects)).toEqual({ text: both, corrects });
  // A text equal to what it corrects counts as saved. `keep` then drops the two texts that `next`
  // has restored and stores nothing new.
  next.keep({ text: both, corrects: both });
  expect(new UnsavedCorrections('a').restore(both)).toEqual({ text: both, corrects: both });
});

test('of two corrections of the same sentence the later one is restored first, the other after that is saved', () => {
  new UnsavedCorrections('b').keep({ text: '第一句甲。第二句。第三句。', corrects });
  new UnsavedCorrections('b').keep({ text: '第一句乙。第二句。第三句。', corrects });
  const next = new UnsavedCorrections('b');
  expect(next.restore(corrects).text).toBe('第一句乙。第二句。第三句。');
  // This drops 乙 alone: 甲 clashed with it and wasn't restored, so it is still stored.
  next.keep({ text: corrects, corrects });
  expect(next.restore(corrects).text).toBe('第一句甲。第二句。第三句。');
});

test.each([
  [404, corrects],
  [409, '第一句改。'],
])('after a deletion answered with %i, the unsaved correction is %s', async (status, expected) => {
  vi.useFakeTimers();
  service.answer = () => Response.json({ ok: false, error: { code: 'NO' } }, { status });
  new UnsavedCorrections('d').keep({ text: '第一句改。', corrects });
  const answered = vi.fn();
  void removeRecording('d').then(answered);
  // The fake clock stands still by itself, so it is moved on by a second at a time until the
  // removal resolves.
  while (answered.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(1000);
  // After 404 the correction is gone and `restore` returns the transcript itself; after 409 it is
  // still there.
  expect(new UnsavedCorrections('d').restore(corrects).text).toBe(expected);
});
